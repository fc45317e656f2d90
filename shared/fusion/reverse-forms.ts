// What each stage of deriving a project's material is asked for. This is shown, and this is written.
import { readInForm } from '@shared/ai/reply-form'
import { findNamed } from '@shared/assistant/named-records'
import { asRecord, isRecord, recordList, scalarText, type UnknownRecord } from '@shared/values'
import type { FusionReverseStageId } from './types'

const FINDING = { episodes: [1], problem: '', suggestion: '' }

export const REVERSE_FORMS: Record<FusionReverseStageId, UnknownRecord> = {
  story: { synopsis: '', premise: '', coreConflict: '', emotionCurve: '', endingLogic: '' },
  characters: {
    characters: [{ name: '', role: '', description: '', tags: [''], form: '' }],
    relationships: [{ fromName: '', toName: '', type: '', description: '', intensity: 70 }],
  },
  world: {
    worldviewEntries: [{ type: '', title: '', content: '' }],
    organizations: [{ name: '', type: '', description: '', motto: '' }],
  },
  positioning: { genre: '' },
  title: { selectedTitle: '' },
  audit: {
    summary: '',
    continuity: [FINDING],
    openThreads: [{ openedIn: 1, thread: '', suggestion: '' }],
    pacing: [FINDING],
  },
}

function onlyAsked(value: unknown, form: unknown): unknown {
  if (Array.isArray(form))
    return isRecord(form[0]) ? recordList(value).map((entry) => onlyAsked(entry, form[0])) : value
  if (!isRecord(form) || !isRecord(value)) return value
  return Object.fromEntries(
    Object.keys(form).flatMap((name) => (name in value ? [[name, onlyAsked(value[name], form[name])]] : [])),
  )
}

/** A tie names its people as the list beside it does. */
function withListedNames(payload: UnknownRecord): UnknownRecord {
  if (!payload.relationships) return payload
  const people = recordList(payload.characters).map(({ name }) => ({ title: scalarText(name) }))
  const listed = (name: unknown) => findNamed(people, scalarText(name))[0]?.title ?? name
  const relationships = recordList(payload.relationships).map(({ fromName, toName, ...tie }) => ({
    fromName: listed(fromName),
    toName: listed(toName),
    ...tie,
  }))
  return { ...payload, relationships: relationships.filter(({ fromName, toName }) => fromName && toName) }
}

/** An audit is kept as it was told. */
export const readReversePayload = (stage: FusionReverseStageId, payload: UnknownRecord): UnknownRecord =>
  stage === 'audit'
    ? payload
    : withListedNames(asRecord(onlyAsked(readInForm(payload, REVERSE_FORMS[stage]), REVERSE_FORMS[stage])))

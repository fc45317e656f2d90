// What each stage of deriving a project's material answers. The dialog shows exactly these members, and they are written.
import { readLines, readRecords } from '@shared/ai/reply-values'
import { findNamed } from '@shared/assistant/named-records'
import { recordList, scalarText, type UnknownRecord } from '@shared/values'
import type { FusionReverseStageId } from './types'

const FINDING = { episodes: [1], problem: '', suggestion: '' }

export const REVERSE_FORMS: Record<FusionReverseStageId, UnknownRecord> = {
  story: { synopsis: '', premise: '', coreConflict: '', emotionCurve: '', endingLogic: '' },
  characters: {
    characters: [{ name: '', role: '', description: '', tags: [''] }],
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

/** What models call the members in place of their names. */
const OTHER_NAMES: Record<string, string[]> = {
  characters: ['characterProfiles', 'mainCharacters'],
  relationships: ['characterRelationships', 'relations'],
  worldviewEntries: ['worldview', 'world', 'entries'],
  organizations: ['forces', 'factions'],
  name: ['characterName', 'title'],
  title: ['name'],
  fromName: ['from', 'source'],
  toName: ['to', 'target'],
  content: ['description', 'summary'],
  description: ['content', 'summary', 'profile'],
  synopsis: ['summary', 'story'],
  selectedTitle: ['title', 'name'],
}

/** The member that takes what a model has told besides. */
const BODIES = ['synopsis', 'content', 'description']

function readForm(answer: UnknownRecord, form: UnknownRecord): UnknownRecord {
  const read = new Set<string>()
  const fields = Object.entries(form).flatMap(([name, sample]) => {
    const given = [name, ...(OTHER_NAMES[name] ?? [])].find((key) => !read.has(key) && (answer[key] ?? '') !== '')
    if (!given) return []
    read.add(given)
    const value = answer[given]
    const [entry] = recordList(sample)
    if (entry) return [[name, readEntries(value, entry)]]
    return [[name, typeof sample === 'string' ? readLines(value) : value]]
  })
  const own = Object.fromEntries(fields)
  const body = BODIES.find((name) => name in form)
  const besides = Object.entries(answer).flatMap(([name, value]) =>
    read.has(name) ? [] : readLines({ [name]: value }),
  )
  const texts = besides.filter((text) => /\p{Script=Han}/u.test(text))
  return body && texts.length > 0 ? { ...own, [body]: [own[body] ?? [], texts].flat().join('\n') } : own
}

function readEntries(value: unknown, form: UnknownRecord): UnknownRecord[] {
  const heading = 'title' in form ? 'title' : 'name'
  const entries = readRecords(value, heading, BODIES.find((name) => name in form) ?? '')
  return entries.map((entry) => readForm(entry, form))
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
  stage === 'audit' ? payload : withListedNames(readForm(payload, REVERSE_FORMS[stage]))

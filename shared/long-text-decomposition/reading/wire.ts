import { readShare, readTags } from '../../ai/reply-values'
import { asList, asRecord, asText, groupBy, isRecord, recordList, type UnknownRecord } from '../../values'
import { ContentValidationError } from '../content-errors'
import { type ReadingCardWire, UNKNOWN_AGE, UNKNOWN_VOICE } from './card'

const ID_FIELD = /^(?:id|(?:from|to|holder|scene|family)Id|(?:evidence|dialogueEvidence|character|scene|prop)Ids)$/
const ENTITY_FIELD = /^(?:(?:from|to|holder|scene|family)Id|(?:character|scene|prop)Ids)$/
const EVIDENCE_FIELD = /^(?:evidence|dialogueEvidence)Ids$/
const PLACEHOLDERS_ONLY = /^(?:[\s\p{P}]|未说明|未提及|未知|不详|暂无|无台词|无|成年男性|成年女性)*$/u

function repaired(value: unknown, field = ''): unknown {
  if (Array.isArray(value)) return value.map((entry) => repaired(entry, field))
  if (!isRecord(value)) return Number.isSafeInteger(value) && ID_FIELD.test(field) ? String(value) : value
  const record = Object.fromEntries(Object.entries(value).map(([key, member]) => [key, repaired(member, key)]))
  if (record.basis === 'claimed' && record.layer === 'claimed') record.basis = 'explicit'
  return record
}

function respell(entries: UnknownRecord[], field: string, wrong: string, right: string): void {
  for (const entry of entries) if (entry[field] === wrong) entry[field] = right
}

function withIds(value: unknown, fields: RegExp, idsOf: (id: string) => string | string[], field = ''): unknown {
  if (Array.isArray(value)) return value.flatMap((entry) => withIds(entry, fields, idsOf, field))
  if (typeof value === 'string') return fields.test(field) ? idsOf(value) : value
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withIds(member, fields, idsOf, key)]))
}

const texts = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '']))

const ASSET = { aliases: [], assetEligible: true, ...texts('description', 'exclusionReason') }
const DETAILS = { ...ASSET, ...texts('type', 'visualDescription') }
/** What a model leaves out of an entry, or calls null, because there is nothing to say. */
const UNSAID = {
  characters: { ...ASSET, role: '', tags: [], appearances: [], age: UNKNOWN_AGE, voice: UNKNOWN_VOICE },
  sceneFamilies: texts('description', 'sharedVisualRules'),
  scenes: { ...DETAILS, ...texts('familyId', 'familyRole', 'stateLabel', 'timeState', 'spatialArrangement') },
  props: { ...DETAILS, ...texts('physicalIdentity', 'holderId', 'sceneId', 'state', 'storyFunction') },
}

function completed(card: UnknownRecord): UnknownRecord {
  const lists = Object.entries(UNSAID).flatMap(([name, unsaid]) => {
    const entries = card[name]
    if (!Array.isArray(entries)) return []
    const complete = (entry: UnknownRecord) => {
      const said = Object.entries(entry).filter(([, member]) => member !== null)
      return { ...unsaid, ...Object.fromEntries(said), confidence: readShare(entry.confidence) ?? 0.5 }
    }
    return [[name, entries.map((entry) => (isRecord(entry) ? complete(entry) : entry))]]
  })
  return { ...card, ...Object.fromEntries(lists) }
}

/** An evidence item that names several segments becomes one for each. */
function withSingleSources(card: UnknownRecord): unknown {
  const parts = new Map<unknown, string[]>()
  const evidence = asList(card.evidence).flatMap((item) => {
    const sources = isRecord(item) ? readTags(item.sourceIds) : []
    if (!isRecord(item) || sources.length < 2) return [item]
    const ids = sources.map((_, at) => (at === 0 ? asText(item.id) : `${asText(item.id)}:${at + 1}`))
    parts.set(item.id, ids)
    return sources.map((source, at) => ({ id: ids[at], sourceIds: [source] }))
  })
  return parts.size > 0 ? withIds({ ...card, evidence }, EVIDENCE_FIELD, (id) => parts.get(id) ?? id) : card
}

/** A model often writes a name where an id is asked for. */
function withReferences(card: UnknownRecord): unknown {
  const entries = Object.keys(UNSAID).flatMap((name) => recordList(card[name]))
  const named = groupBy(entries, ({ name }) => name)
  return withIds(card, ENTITY_FIELD, (id) => {
    const [entry, another] = named.get(id) ?? []
    return another || entries.some((known) => known.id === id) ? id : asText(entry?.id, id)
  })
}

/** Mends the slips that models are known to make. The schema adds lists that were left out and drops unknown keys. */
export function normalizeReadingCardWire(value: unknown): unknown {
  const card = repaired(value)
  if (!isRecord(card)) return card
  respell([...recordList(card.scenes), ...recordList(card.props)], 'importance', 'main', 'core')
  const appearances = recordList(card.characters).flatMap((character) => recordList(character.appearances))
  respell(appearances, 'kind', 'injuries', 'injury')
  return withSingleSources(asRecord(withReferences(completed(card))))
}

const saysSomething = (text: string) => !PLACEHOLDERS_ONLY.test(text)

/** What a model writes into a profile that it calls unknown is no fact. It is kept as an open question. */
export function withoutUnknownProfiles(card: ReadingCardWire): ReadingCardWire {
  const known = new Set(card.evidence.map(({ id }) => id))
  const unresolved = [...card.unresolved]
  const characters = card.characters.map((character) => {
    const { name, age, voice } = character
    const profiles = [
      { label: '年龄', profile: age, hasDetail: age.lifeStage !== 'unknown' },
      { label: '声线', profile: voice, hasDetail: saysSomething(voice.sampleText) },
    ]
    for (const { label, profile, hasDetail } of profiles) {
      if (profile.basis !== 'unspecified') continue
      const missing = profile.evidenceIds.filter((id) => !known.has(id))
      if (missing.length) {
        throw new ContentValidationError('UNKNOWN_EVIDENCE', '未知画像引用不存在的证据，不能在归一化时丢弃', missing)
      }
      if (!hasDetail && !saysSomething(profile.description)) continue
      unresolved.push({
        question: `${name}的${label}说明待核`,
        reason: `模型将以下说明标为未说明，不能作为事实画像；保留原线索供审核：${JSON.stringify(profile)}`,
        evidenceIds: profile.evidenceIds,
      })
    }
    return {
      ...character,
      age: age.basis === 'unspecified' ? UNKNOWN_AGE : age,
      voice: voice.basis === 'unspecified' ? UNKNOWN_VOICE : voice,
    }
  })
  return { ...card, characters, unresolved }
}

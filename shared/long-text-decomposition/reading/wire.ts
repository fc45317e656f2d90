import { isRecord, recordList, type UnknownRecord } from '../../values'
import { ContentValidationError } from '../content-errors'
import { type ReadingCardWire, UNKNOWN_AGE, UNKNOWN_VOICE } from './card'

const ID_FIELD = /^(?:id|(?:from|to|holder|scene|family)Id|(?:evidence|dialogueEvidence|character|scene|prop)Ids)$/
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

/** Mends the slips that models are known to make. The schema adds lists that were left out and drops unknown keys. */
export function normalizeReadingCardWire(value: unknown): unknown {
  const card = repaired(value)
  if (!isRecord(card)) return card
  respell([...recordList(card.scenes), ...recordList(card.props)], 'importance', 'main', 'core')
  const appearances = recordList(card.characters).flatMap((character) => recordList(character.appearances))
  respell(appearances, 'kind', 'injuries', 'injury')
  return card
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

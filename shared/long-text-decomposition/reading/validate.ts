// A card is stored whole and valid, or not at all.
import { inferCharacterAssetKind } from '../../characters/asset-kind'
import { inSpellingOf } from '../../text/flexible-range'
import { isRecord } from '../../values'
import { asMeant } from '../as-meant'
import { ContentValidationError } from '../content-errors'
import { distinct, firstRepeat } from '../lists'
import { parseJson, parseLongTextModelJson } from '../model-json'
import {
  type CardCharacter,
  type QuotedReadingCard,
  type ReadingCard,
  type ReadingChunk,
  type ReadingEvidence,
  type ReadingScope,
  readingCardSchema,
  readingCardWireSchema,
  scopeOf,
  UNKNOWN_AGE,
  UNKNOWN_VOICE,
} from './card'
import { checkRange } from './coverage'
import { evidenceId, locateQuote, quoteSegments } from './quotes'
import { normalizeReadingCardWire, withoutUnknownProfiles } from './wire'

export { evidenceId }

const MAX_INFERRED_CONFIDENCE = 0.65

/** By the card's own evidence ids. */
function locateEvidence(card: QuotedReadingCard, chunk: ReadingChunk, { projectId, sourceHash }: ReadingScope) {
  const { chapterId, chapterTitle } = chunk
  const located = new Map<string, ReadingEvidence>()
  for (const { id: localId, quote, ...around } of card.evidence) {
    if (located.has(localId)) throw new ContentValidationError('DUPLICATE_EVIDENCE_ID', '证据局部ID重复', [localId])
    const { start, end } = locateQuote(quote, chunk, around)
    const id = evidenceId(projectId, sourceHash, chapterId, start, end)
    located.set(localId, { id, quote, chapterId, chapterTitle, sourceHash, start, end })
  }
  return located
}

function checkLocalIds(card: QuotedReadingCard): void {
  const { characters, sceneFamilies, scenes, props, events, relationships } = card
  const entities = [...characters, ...sceneFamilies, ...scenes, ...props]
  const entries = [...entities, ...events, ...relationships, ...card.foreshadowing, ...card.worldRules, ...card.style]
  const repeated = firstRepeat(entries.map(({ id }) => id))
  if (repeated) throw new ContentValidationError('DUPLICATE_LOCAL_ID', '卡片局部ID重复', [repeated])

  function refer(field: string, wanted: string[], targets: { id: string }[]): void {
    const missing = wanted.filter((id) => id && !targets.some((target) => target.id === id))
    if (missing.length) throw new ContentValidationError('UNKNOWN_LOCAL_REFERENCE', `${field}引用不存在`, missing)
  }
  for (const scene of scenes) refer('familyId', [scene.familyId], sceneFamilies)
  for (const prop of props) {
    refer('holderId', [prop.holderId], characters)
    refer('sceneId', [prop.sceneId], scenes)
  }
  for (const event of events) {
    refer('characterIds', event.characterIds, characters)
    refer('sceneIds', event.sceneIds, scenes)
    refer('propIds', event.propIds, props)
  }
  for (const { fromId, toId } of relationships) refer('关系端点', [fromId, toId], entities)
}

function withStableIds(value: unknown, located: Map<string, ReadingEvidence>, field = ''): unknown {
  if (isRecord(value)) {
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withStableIds(member, located, key)]))
  }
  if (!Array.isArray(value)) return value
  if (field !== 'evidenceIds' && field !== 'dialogueEvidenceIds') {
    return value.map((entry) => withStableIds(entry, located))
  }
  const missing = value.filter((id) => !located.has(id))
  if (missing.length) throw new ContentValidationError('UNKNOWN_EVIDENCE', `${field}引用不存在`, missing)
  return distinct(value.map((id) => located.get(id)?.id))
}

function checkedProfile<Profile extends CardCharacter['age' | 'voice']>(profile: Profile, empty: Profile, id: string) {
  if (profile.basis === 'unspecified') {
    if (!profile.description.trim()) return empty
    throw new ContentValidationError('UNKNOWN_PROFILE_HAS_FACT', '未知画像不得同时填入确定描述', [id])
  }
  if (!profile.evidenceIds.length) {
    throw new ContentValidationError('UNSUPPORTED_PROFILE', '年龄／声线结论缺少证据', [id])
  }
  const ceiling = profile.basis === 'inferred' ? MAX_INFERRED_CONFIDENCE : 1
  return { ...profile, confidence: Math.min(profile.confidence, ceiling) }
}

function checkExclusion(entry: Pick<CardCharacter, 'id' | 'assetEligible' | 'exclusionReason'>): void {
  if (entry.assetEligible || entry.exclusionReason.trim()) return
  throw new ContentValidationError('MISSING_EXCLUSION', '排除资产必须保留理由', [entry.id])
}

function withCheckedCharacters(card: QuotedReadingCard, source: string): QuotedReadingCard {
  const unresolved = [...card.unresolved]
  const characters = card.characters.map((character) => {
    const age = checkedProfile(character.age, UNKNOWN_AGE, character.id)
    let voice = checkedProfile(character.voice, UNKNOWN_VOICE, character.id)
    if (!source.includes(voice.sampleText)) {
      unresolved.push({
        question: `${character.name}的声线样本未能逐字定位`,
        reason: `声线说明保留为待核线索：${voice.description}；模型给出的样本不在当前原文范围，已清空而不猜改：${JSON.stringify(voice.sampleText)}`,
        evidenceIds: voice.evidenceIds,
      })
      voice = { ...voice, sampleText: '' }
    }
    checkExclusion(character)
    return { ...character, age, voice, assetKind: inferCharacterAssetKind(character) }
  })
  return { ...card, characters, unresolved }
}

export function validateReadingCard(quoted: unknown, chunk: ReadingChunk, scope: ReadingScope): ReadingCard {
  const given = readingCardSchema.parse(inSpellingOf(chunk.text, parseJson(quoted)))
  if (!scope.projectId || !scope.sourceHash) throw new ContentValidationError('MISSING_SCOPE', '缺少项目或来源哈希')
  checkRange(chunk)
  if (!given.complete) {
    const questions = given.unresolved.map(({ question }) => question)
    throw new ContentValidationError('READING_INCOMPLETE', '阅读未覆盖完整单元，不能保存为完成', questions)
  }
  const located = locateEvidence(given, chunk, scope)
  checkLocalIds(given)
  const rebound = readingCardSchema.parse(withStableIds({ ...given, evidence: [] }, located))
  const card = withCheckedCharacters(rebound, chunk.text)
  for (const entry of [...card.scenes, ...card.props]) checkExclusion(entry)
  const { id: chunkId, hash: chunkHash, chapterId, chapterTitle, chapterOrder, start, end } = chunk
  const place = { chunkId, chunkHash, chapterId, chapterTitle, chapterOrder, chapterNumber: chapterOrder + 1 }
  return { ...card, ...scopeOf(scope), ...place, start, end, evidence: [...located.values()] }
}

/** From a model's reply, as text or parsed, to the card that is stored. */
export function materializeReadingCard(reply: unknown, chunk: ReadingChunk, scope: ReadingScope): ReadingCard {
  const answer = asMeant(readingCardWireSchema, normalizeReadingCardWire(parseLongTextModelJson(reply)))
  const wire = readingCardWireSchema.parse(answer)
  const evidence = quoteSegments(wire.evidence, chunk, '证据引用了当前范围不存在的原文段编号')
  return validateReadingCard({ ...withoutUnknownProfiles(wire), evidence }, chunk, scope)
}

// Every item of a topic's output must be bound to evidence of the cards, and an asset to one registered entity.
import { normalizeAssetCandidateName } from '../../assets/candidate-name'
import type { AssetExtractionType } from '../../extraction/types'
import { asList, asRecord, asText, isRecord, recordList, trimmedText, type UnknownRecord } from '../../values'
import { asMeant } from '../as-meant'
import { KIND_OF_TOPIC } from '../assets/types'
import { ContentValidationError } from '../content-errors'
import { distinct, haveSameMembers, indexBy } from '../lists'
import { parseJson } from '../model-json'
import { type ReadingCard, type ReadingEvidence, scopeOf } from '../reading/card'
import { assertScope } from '../reading/coverage'
import { evidenceById } from '../reading/quotes'
import { cardsById, mentionsOf } from '../registry/lookup'
import { type EntityRegistry, labelsOf, type RegistryEntity } from '../registry/types'
import {
  BINDING_KEYS,
  type EvidenceBinding,
  getIntegrationSchema,
  type IntegrationEnvelope,
  type IntegrationResult,
  type IntegrationTopic,
  isAssetTopic,
  KINDS_OF_TOPIC,
} from './topics'

/** What an answer may refer to. */
interface Sources {
  /**
   * The cards in scope; chapter ids, numbers and titles are looked up here.
   */
  cards: readonly ReadingCard[]
  /**
   * Holds the evidence of these cards alone, so a lookup that fails means the id lies outside the
   * scope.
   */
  evidence: Map<string, ReadingEvidence>
  entities: Map<string, RegistryEntity>
  /**
   * Typed as unknown so that raw members of an answer can be looked up without first proving that
   * they are strings.
   */
  titles: Set<unknown>
}

/**
 * Tests truthiness, so an empty string, 0 or a failed lookup throws. The assertion signature also
 * narrows: after `demand(item, ...)` the caller may use `item` without a further check.
 */
function demand(holds: unknown, code: string, message: string, details: string[] = []): asserts holds {
  if (!holds) throw new ContentValidationError(code, message, details)
}

/**
 * Each adaptation step builds on the one before it: stages need a named lead, cards need stages,
 * characters need cards. The name is trimmed, so one of blanks counts as absent. Topics not listed
 * here pass without any context.
 */
export function assertAdaptationContext(topic: string, { leadSelection, stages, cards }: UnknownRecord): void {
  if (topic === 'adaptation-stages') {
    const name = trimmedText(asRecord(leadSelection).name)
    demand(name, 'LEAD_CONFIRMATION_REQUIRED', '阶段分析必须使用已由用户提供／确认的主人公')
  } else if (topic === 'adaptation-cards') {
    demand(asList(stages).length, 'STAGES_CONFIRMATION_REQUIRED', '剧情卡分析必须使用已确认阶段')
  } else if (topic === 'adaptation-characters') {
    demand(asList(cards).length, 'CARDS_CONFIRMATION_REQUIRED', '角色分析必须使用已确认剧情卡')
  }
}

/**
 * An entity is expected once at least one of its mentions lies in a given card, so a registry
 * wider than the cards adds no demands. A topic that is not an asset topic has no kinds and
 * expects nothing.
 */
export function expectedEntities(topic: IntegrationTopic, cards: readonly ReadingCard[], registry: EntityRegistry) {
  const kinds = isAssetTopic(topic) ? KINDS_OF_TOPIC[topic] : []
  return registry.entities
    .filter(({ kind }) => kinds.includes(kind))
    .filter((entity) => mentionsOf(entity, registry.mentions).some(({ cardId }) => cardsById(cards).has(cardId)))
}

/**
 * Flattens a tree into its records, outer before inner. `{a: {b: 1}, c: [{d: 2}]}` gives three:
 * the whole, the one in `a` and the one in `c`. This lets the checks find quotes and chapter
 * references at whatever depth a schema puts them.
 */
function recordsIn(value: unknown): UnknownRecord[] {
  if (Array.isArray(value)) return value.flatMap(recordsIn)
  return isRecord(value) ? [value, ...Object.values(value).flatMap(recordsIn)] : []
}

/**
 * A record without a string snippet quotes nothing and passes. Otherwise quote and chapter title
 * must both match on the same piece of evidence; the right words under another chapter's title
 * fail.
 */
function isQuoted({ snippet, chapterTitle }: UnknownRecord, evidence: readonly ReadingEvidence[]): boolean {
  return typeof snippet !== 'string' || evidence.some((it) => it.quote === snippet && it.chapterTitle === chapterTitle)
}

/**
 * Runs after checkBindings has found each id in the sources. Ties the item to its entity three
 * ways: by kind, by evidence and by name.
 */
function checkAsset(item: UnknownRecord, binding: EvidenceBinding, topic: AssetExtractionType, sources: Sources): void {
  const { path, entityIds, evidenceIds } = binding
  // The scenes topic delivers two kinds, and only the path tells them apart: `sceneFamilies.0`
  // needs a scene-family, other paths the kind of the topic.
  const kind = path.startsWith('sceneFamilies.') ? 'scene-family' : KIND_OF_TOPIC[topic]
  // Repeats are kept, so the same id given twice makes a length of 2 and is refused like two
  // different entities.
  const bound = entityIds.flatMap((id) => sources.entities.get(id) ?? [])
  const [entity] = bound
  demand(
    bound.length === 1 && entity?.kind === kind,
    'ASSET_IDENTITY_BINDING',
    '每个资产必须绑定一个对应类型的登记实体',
    [`${path}: 需要一个${kind}实体，收到 ${bound.map((it) => `${it.id}(${it.kind})`).join(', ')}`],
  )
  // One shared piece of evidence is enough; the binding may also cite evidence that the entity
  // itself does not list.
  const isRelated = evidenceIds.some((id) => entity.evidenceIds.includes(id))
  demand(isRelated, 'UNRELATED_ASSET_EVIDENCE', '资产缺少该实体原文证据')
  const name = asText(item.characterName) || asText(item.name)
  // Both sides go through the same normalizer, so differences that it removes do not count. Each
  // label of the entity is acceptable, not just its main name.
  const isNamed = labelsOf(entity).map(normalizeAssetCandidateName).includes(normalizeAssetCandidateName(name))
  demand(isNamed, 'ASSET_NAME_MISMATCH', '资产名称不属于绑定的实体；需先解决歧义', [path, name])

  // Narrower than the check in checkOutput: a quote inside an asset must come from this item's own
  // binding, not merely from some card in scope.
  const evidence = evidenceIds.flatMap((id) => sources.evidence.get(id) ?? [])
  const isGiven = (title: unknown) => sources.titles.has(title)
  for (const record of recordsIn(item)) {
    demand(isQuoted(record, evidence), 'UNBOUND_ASSET_EVIDENCE', '资产字段引文不属于此输出的证据绑定')
    // Empty or absent single titles are skipped. The entries of `chapterTitles` below are not
    // filtered, so a blank entry there has to be a given title too.
    const titles = [record.firstSeenTitle, record.chapterTitle].filter(Boolean)
    demand(titles.every(isGiven), 'UNKNOWN_CHAPTER_TITLE', '资产引用未提供章节')
    demand(asList(record.chapterTitles).every(isGiven), 'UNKNOWN_CHAPTER_TITLE', '资产出现列表包含未提供章节')
  }
}

/** A chapter that is named by its number alone, or with an id of the model's own, gets its id. */
function withChapterIds(value: unknown, cards: readonly ReadingCard[]): unknown {
  if (Array.isArray(value)) return value.map((entry) => withChapterIds(entry, cards))
  if (!isRecord(value)) return value
  // Members are rebuilt first, so nested records are mended at each depth and the parsed answer
  // itself stays unchanged.
  const record = Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withChapterIds(member, cards)]))
  const { chapterId, chapterNumber } = record
  // An id that a card has is kept even if the number beside it disagrees; checkOutput refuses that
  // pair later with CHAPTER_NUMBER_MISMATCH.
  if (typeof chapterId !== 'string' || cards.some((card) => card.chapterId === chapterId)) return record
  // An unknown id with chapterNumber 3 takes the id of the card numbered 3. If no card has that
  // number, the unknown id stays and checkOutput refuses it.
  const meant = cards.find((card) => card.chapterNumber === chapterNumber)
  return meant ? { ...record, chapterId: meant.chapterId } : record
}

/** Some models write output.characters[0]. */
const plainPath = (path: string) => path.replace(/^output\./, '').replace(/\[(\d+)\]/g, '.$1')

/**
 * Matches bindings and items one to one. Items wait in `unbound` under paths such as
 * `characters.0`, and each binding takes its item out. A second binding for the same path
 * therefore finds nothing and fails, and whatever is left at the end had no binding.
 */
function checkBindings({ topic, output, evidenceBindings }: IntegrationEnvelope, sources: Sources): void {
  const unbound = new Map<string, UnknownRecord>(
    BINDING_KEYS[topic].flatMap((key) => recordList(output[key]).map((item, at) => [`${key}.${at}`, item] as const)),
  )
  for (const binding of evidenceBindings) {
    const item = unbound.get(binding.path)
    demand(item, 'INVALID_BINDING_PATH', '输出路径不存在或重复', [binding.path])
    const hasEvidence = binding.evidenceIds.every((id) => sources.evidence.has(id))
    demand(hasEvidence, 'UNKNOWN_EVIDENCE', '整合引用了范围外证据')
    const hasEntities = binding.entityIds.every((id) => sources.entities.has(id))
    demand(hasEntities, 'UNKNOWN_ENTITY', '整合引用了模型编造的实体ID')
    // Must follow the two id checks, since checkAsset silently drops ids it cannot find.
    if (isAssetTopic(topic)) checkAsset(item, binding, topic, sources)
    unbound.delete(binding.path)
  }
  demand(!unbound.size, 'MISSING_EVIDENCE_BINDING', '输出项缺少证据绑定', [...unbound.keys()])
}

/** Gives the expected entities that are neither delivered nor excluded. */
function checkExclusions(
  envelope: IntegrationEnvelope,
  expected: RegistryEntity[],
  sources: Sources,
): RegistryEntity[] {
  const open = indexBy(expected, ({ id }) => id)
  // Delivered entities leave first. An exclusion must then find its entity still open, which
  // refuses in one test an entity that is also delivered, excluded twice or not expected.
  for (const id of envelope.evidenceBindings.flatMap(({ entityIds }) => entityIds)) open.delete(id)
  for (const { entityId, evidenceIds } of envelope.excludedEntities ?? []) {
    const entity = open.get(entityId)
    demand(entity, 'INVALID_EXCLUDED_ENTITY', '排除实体超出本专题、重复或同时被采纳', [entityId])
    // An empty evidence list fails here, because `some` is false on it. At least one id must
    // belong to the excluded entity.
    const isSupported =
      evidenceIds.every((id) => sources.evidence.has(id)) && evidenceIds.some((id) => entity.evidenceIds.includes(id))
    demand(isSupported, 'UNSUPPORTED_EXCLUSION', '排除资产也必须保留该实体原文依据', [entityId])
    open.delete(entityId)
  }
  return [...open.values()]
}

/**
 * Both ends and each chapter between them must be given. With chapters 1, 2 and 4, the range 1–2
 * passes and 2–4 fails at 3. A missing end becomes NaN and fails; a huge end stops at the first
 * gap.
 */
function isWithin({ sourceChapterStart, sourceChapterEnd }: UnknownRecord, numbers: Set<number>): boolean {
  const [start, end] = [Number(sourceChapterStart), Number(sourceChapterEnd)]
  if (!numbers.has(start) || !Number.isInteger(end) || end < start) return false
  for (let number = start; number <= end; number++) if (!numbers.has(number)) return false
  return true
}

/**
 * Applies to each topic and looks at records at all depths, so it also covers parts of the output
 * that no binding path names.
 */
function checkOutput({ topic, output }: IntegrationEnvelope, context: UnknownRecord, sources: Sources): void {
  const evidence = [...sources.evidence.values()]
  const numbers = new Set(sources.cards.map(({ chapterNumber }) => chapterNumber))
  const stageIds = recordList(context.stages).map(({ id }) => id)
  for (const record of recordsIn(output)) {
    const { chapterId, chapterNumber, stageId } = record
    demand(
      isQuoted(record, evidence),
      'UNVERIFIED_LEGACY_EVIDENCE',
      '旧格式引文必须逐字对应已定位证据，不能裁尾或更换章节',
    )
    if (typeof chapterId === 'string') {
      const card = sources.cards.find((it) => it.chapterId === chapterId)
      demand(card, 'UNKNOWN_CHAPTER', '改编证据引用了范围外章节')
      // Compared only when the number is really a number; a record may give the id alone.
      const agrees = typeof chapterNumber !== 'number' || chapterNumber === card.chapterNumber
      demand(agrees, 'CHAPTER_NUMBER_MISMATCH', '章节ID与序号不匹配')
    }
    // One of the two members is enough to start the check, so half a range is refused instead of
    // being ignored.
    if ('sourceChapterStart' in record || 'sourceChapterEnd' in record) {
      demand(isWithin(record, numbers), 'ADAPTATION_RANGE_OUTSIDE_SOURCE', '改编范围包含未提供章节，不能推演全文结局')
    }
    if (topic === 'adaptation-cards' && typeof stageId === 'string') {
      demand(stageIds.includes(stageId), 'UNKNOWN_CONFIRMED_STAGE', '剧情卡不能自行改写或虚构已确认阶段')
    }
  }
}

/**
 * A document lists its evidence itself and again in its binding, and the two must name the same
 * ids. Order and repeats do not matter, as both sides go through `distinct`. Without a binding the
 * bound list is empty, which matches only a document that cites nothing.
 */
function checkDocuments({ output, evidenceBindings }: IntegrationEnvelope, sources: Sources): void {
  for (const [at, document] of recordList(output.documents).entries()) {
    const cited = distinct(asList(document.evidenceIds).map(String))
    const isKnown = cited.every((id) => sources.evidence.has(id))
    demand(isKnown, 'UNKNOWN_EVIDENCE', '知识文档引用范围外证据')
    const bound = distinct(evidenceBindings.find(({ path }) => path === `documents.${at}`)?.evidenceIds ?? [])
    demand(haveSameMembers(cited, bound), 'REFERENCE_BINDING_MISMATCH', '文档内证据与发布绑定不一致')
  }
}

/**
 * Parses and mends the reply, then checks bindings, exclusions, output and documents in turn; the
 * first failure throws, so a returned result has passed them all. The scope and context are tested
 * before the reply is read.
 */
export function validateIntegrationResult(
  reply: unknown,
  topic: IntegrationTopic,
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
  { context = {}, requireEntityCoverage = false }: { context?: UnknownRecord; requireEntityCoverage?: boolean } = {},
): IntegrationResult {
  assertScope(cards, registry)
  assertAdaptationContext(topic, context)
  const schema = getIntegrationSchema(topic)
  const answer = schema.parse(asMeant(schema, parseJson(reply)))
  // Mending comes before the checks, which compare exactly: `output.characters[0]` has to become
  // `characters.0` to match a key in checkBindings.
  const envelope = {
    ...answer,
    output: asRecord(withChapterIds(answer.output, cards)),
    evidenceBindings: answer.evidenceBindings.map((bound) => ({ ...bound, path: plainPath(bound.path) })),
  }
  // The envelope must say that it is complete, while the output may leave its own flag out; only
  // an explicit false there refuses.
  demand(
    envelope.complete && envelope.output.complete !== false,
    'INTEGRATION_INCOMPLETE',
    '专题输出不完整，不能标完成',
  )
  const sources: Sources = {
    cards,
    evidence: evidenceById(cards),
    entities: indexBy(registry.entities, ({ id }) => id),
    titles: new Set(cards.map(({ chapterTitle }) => chapterTitle)),
  }
  checkBindings(envelope, sources)
  // Exclusions are checked even when coverage is not required; the flag decides only whether
  // entities left open are an error.
  const open = checkExclusions(envelope, expectedEntities(topic, cards, registry), sources)
  const names = open.map(({ id, name }) => `${id} ${name}`)
  demand(!requireEntityCoverage || !open.length, 'UNREVIEWED_ENTITY', '部分实体既未交付也未说明排除原因', names)
  checkOutput(envelope, context, sources)
  checkDocuments(envelope, sources)
  // Scope and chunk ids come from the registry and the cards and are spread last, so they win over
  // members of the same name in the answer. `entityCoverageComplete` appears only if coverage was
  // demanded and therefore proved.
  return {
    ...envelope,
    ...scopeOf(registry),
    chunkIds: cards.map(({ chunkId }) => chunkId),
    ...(requireEntityCoverage && { entityCoverageComplete: true }),
  }
}

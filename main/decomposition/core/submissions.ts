// The one door for every result of a job. A refusal goes back to the agent, so it names what to correct.
import { chaptersById, paragraphOf } from '@shared/decomposition/evidence'
import { applyRegistryDecisions, namesOf } from '@shared/decomposition/registry-edits'
import {
  CARD_SCHEMAS,
  describeIssues,
  ReadingBatchSchema,
  RegistryDecisionSchema,
  RegistrySubmissionSchema,
  UnitSubmissionSchema,
} from '@shared/decomposition/schemas'
import type {
  AssetTopic,
  DecompositionRecord,
  DecompositionUnit,
  DecompositionWarning,
  JobHead,
  SubmissionInput,
  SubmissionOf,
  UnitSubmission,
} from '@shared/decomposition/types'
import { ASSET_TOPICS, readingCheckpointId } from '@shared/decomposition/units'
import { asMeant } from '@shared/long-text-decomposition/as-meant'
import { inSpellingOf } from '@shared/text/flexible-range'
import { asList, asRecord, isOneOf, isRecord, nowIso, parseJson } from '@shared/values'
import { z } from 'zod'
import type { DecompositionStore } from '../store/job-store'
import { saveReadingBatch, saveRecord } from '../store/records'
import { canonicalizeCards, normalizeSubmittedCards } from './asset-cards'
import { registryOf } from './reports'

const WRONG_KIND: Record<DecompositionUnit['kind'], string> = {
  reading: '阅读单元只能提交阅读卡或完成标记',
  registry: '名册单元只能提交名册决定',
  assets: '整合单元只能提交对应专题的资产卡',
  review: '审校单元只能提交对应专题的问题',
  coverage: '覆盖单元只能提交覆盖统计',
}

/** The texts and lists of a card. Its normalizer knows more words for the other members than the schema has. */
function cardTextsSchema(topic: AssetTopic) {
  const card: z.ZodObject = CARD_SCHEMAS[topic]
  const { topic: _topic, importance: _importance, form: _form, assetKind: _kind, ...texts } = card.partial().shape
  return z.object({ cards: z.array(z.object(texts)) })
}

/** A decision that cannot be read costs only itself, unless none can. */
function registryAsMeant(given: unknown): unknown {
  const meant = asRecord(asMeant(RegistrySubmissionSchema, given))
  const readable = asList(meant.decisions).filter((decision) => RegistryDecisionSchema.safeParse(decision).success)
  return readable.length > 0 ? { ...meant, decisions: readable } : meant
}

/** What an agent means, in the form that it was shown. A refusal is paid for with the whole answer once more. */
function asUnitMeans({ id, kind, topic }: DecompositionUnit, given: unknown): unknown {
  if (kind === 'assets' && topic) {
    // Without any cards stand-ins would take their place.
    const cards = Array.isArray(given) ? given : asRecord(given).cards
    return typeof cards === 'object' && cards ? asMeant(cardTextsSchema(topic), given) : given
  }
  if (!isRecord(given)) return given
  if (kind === 'registry' && isOneOf(given.kind, [undefined, kind])) return registryAsMeant(given)
  if (!id.startsWith('chunk:') || !isOneOf(given.kind, [undefined, 'reading-batch'])) return given
  const data = parseJson(given.data) ?? given.data ?? given
  return asMeant(ReadingBatchSchema, { kind: given.kind, data: { chunkId: id, ...asRecord(data) } })
}

function assertSubmissionMatchesUnit(unit: DecompositionUnit, submission: UnitSubmission): void {
  const { kind } = submission
  if (unit.id.startsWith('chunk:') && kind !== 'reading-batch') {
    throw new Error('阅读块必须提交阅读批次，不能提交单章检查点')
  }
  if (unit.id.startsWith('reading:') && kind !== 'reading') throw new Error('章节检查点只能提交单章阅读卡')
  const unitKind = kind === 'reading-batch' || kind === 'finish-card' ? 'reading' : kind
  if (unitKind !== unit.kind || ('topic' in submission && submission.topic !== unit.topic)) {
    throw new Error(WRONG_KIND[unit.kind])
  }
}

function assertReadingSources(
  store: DecompositionStore,
  job: JobHead,
  unitId: string,
  submission: SubmissionOf<'reading' | 'reading-batch'>,
): void {
  if (submission.kind === 'reading') {
    const { chapterId } = submission.data
    const isOwn = job.chunks.some(
      (chunk) => chunk.chapterIds.includes(chapterId) && readingCheckpointId(chunk, chapterId) === unitId,
    )
    if (!isOwn) throw new Error('阅读卡章节与当前检查点不一致')
  }
  for (const card of submission.kind === 'reading' ? [submission.data] : submission.data.cards) {
    const [chapter] = store.chapters(job.id, [card.chapterId])
    if (!chapter) throw new Error(`阅读卡引用了所选范围外的章节：${card.chapterId}`)
    for (const { name, sources } of ASSET_TOPICS.flatMap((topic) => card[topic])) {
      const missing = sources.find((source) => !paragraphOf(chapter, source))
      if (missing !== undefined) throw new Error(`阅读观察“${name}”引用了不存在的原文段落：${missing}`)
    }
  }
}

/** Where the names of a unit's result come from: the chapters for a reader, the registry for all others. */
function sourceOfNames(store: DecompositionStore, job: JobHead, { id, kind }: DecompositionUnit): string {
  if (kind !== 'reading') {
    const registry = registryOf(store, job.id)
    return ASSET_TOPICS.flatMap((topic) => registry[topic].flatMap(namesOf)).join('\n')
  }
  const isOwn = (chunk: JobHead['chunks'][number]) =>
    chunk.id === id || chunk.chapterIds.some((chapterId) => readingCheckpointId(chunk, chapterId) === id)
  const chapterIds = job.chunks.filter(isOwn).flatMap((chunk) => chunk.chapterIds)
  return store
    .chapters(job.id, chapterIds)
    .map(({ text }) => text)
    .join('\n')
}

/** The caller holds the transaction: after a refusal nothing of the submission is stored. */
export function submit(store: DecompositionStore, input: SubmissionInput): DecompositionRecord {
  const { jobId, unitId, attemptId, outputVersion, inputRevision } = input
  const job = store.head(jobId)
  if (job.status !== 'running') throw new Error('任务已停止，拒绝接收迟到的提交')
  const unit = store.unit(jobId, unitId)
  const warnings: DecompositionWarning[] = []
  const warn = (code: string, message: string) => void warnings.push({ code, message, unitId })
  const chapters = chaptersById(unit.kind === 'assets' ? store.chapters(jobId) : [])

  let given = inSpellingOf(sourceOfNames(store, job, unit), asUnitMeans(unit, input.submission))
  if (unit.kind === 'assets' && isRecord(given) && Array.isArray(given.cards)) {
    const { kind = 'assets', topic = unit.topic, cards } = given
    const isCards = kind === 'assets' && isOneOf(topic, ASSET_TOPICS)
    given = { ...given, kind, topic, cards: isCards ? normalizeSubmittedCards(topic, cards, chapters, warn) : cards }
  }
  const parsed = UnitSubmissionSchema.safeParse(given)
  if (!parsed.success) throw new Error(`提交校验失败：${describeIssues(parsed.error)}`)
  const submission = parsed.data
  assertSubmissionMatchesUnit(unit, submission)

  const fence = { jobId, unitId, attemptId, outputVersion, inputRevision }
  if (submission.kind === 'reading' || submission.kind === 'reading-batch') {
    assertReadingSources(store, job, unitId, submission)
    if (submission.kind === 'reading-batch') return saveReadingBatch(store, { ...fence, submission })
  }
  if (submission.kind === 'assets') {
    const { topic, cards } = submission
    const entries = registryOf(store, jobId)[topic]
    submission.cards = canonicalizeCards(cards, { topic, unit, entries, chapters }, warn)
  }

  const { record, isNew } = saveRecord(store, { ...fence, submission })
  if (!isNew) return record
  if (submission.kind === 'assets') store.mergeCards(jobId, submission.topic, submission.cards, unitId)
  if (submission.kind === 'registry' && submission.decisions.length > 0) {
    const decided = applyRegistryDecisions(registryOf(store, jobId), submission.decisions)
    store.saveRegistry(jobId, { ...decided, version: decided.version + 1, updatedAt: nowIso() })
  }
  store.addWarnings(jobId, warnings)
  return record
}

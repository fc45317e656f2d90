// The five readings of the whole range, with which a deep review begins.
import { requestAi } from '@renderer/ai/client'
import { toScopeChapter } from '@renderer/store/chapters/episode-text'
import { isDeepSeekV4Model, isGpt56SolModel } from '@shared/ai/model-families'
import type { RangeReviewContext, ScopeChapter } from '@shared/ai/tasks/review'
import type { CutMark } from '@shared/ai/types'
import { findCheck } from '@shared/review/batch-report'
import { RANGE_SPECIALTIES, RANGE_STAGE_BY_CHECK, type RangeSpecialty } from '@shared/review/checks'
import { applySpecialtyReviewToBatchReport } from '@shared/review/diagnostics'
import { withoutDismissed } from '@shared/review/dismissed-problems'
import {
  buildGlobalReviewSynthesisEvidenceScope,
  fitsSynthesis,
  planChapterReviewGlobalChunks,
} from '@shared/review/range-chunks'
import { mergeSpecialtyReviews } from '@shared/review/range-merge'
import type { RangeReview, RangeReviewResult } from '@shared/review/results'
import { textFingerprint } from '@shared/text/fingerprint'
import { errorMessage } from '@shared/values'
import { REVIEW_SETTINGS } from '../requests'
import { keepsCache, readReviewLine } from '../review-line'
import {
  askForCheck,
  type CheckJob,
  failCheck,
  noteIncident,
  once,
  RUN_KEY,
  type Run,
  restored,
  sharedContextOf,
  taskIdOf,
} from './run'

type Chunks = ScopeChapter[][]
type SpecialtyResult = RangeReviewResult & CutMark

const stageOf = ({ id }: RangeSpecialty) => ({ stage: RANGE_STAGE_BY_CHECK[id] })
const chunkStageOf = ({ id }: RangeSpecialty, chunk: ScopeChapter[]) => ({
  stage: `range:${id}:${textFingerprint(chunk.map(({ chapterId }) => chapterId).join())}` as const,
})
const scopeOf = ({ episodes }: Run) => [...episodes.values()].map(toScopeChapter)

const planChunks = async (run: Run): Promise<Chunks> =>
  planChapterReviewGlobalChunks(await readReviewLine(run.model), scopeOf(run), run.basis)

/** Puts the prompts' shared beginning into the provider's cache. Its failure costs money, but no coverage. */
async function warmUp(run: Run, chunks: Chunks): Promise<void> {
  const { signal, state, live } = run
  for (const [index, scopeChapters] of chunks.entries()) {
    state.progressLabel.value =
      chunks.length > 1 ? `正在预热重复上下文 ${index + 1}/${chunks.length}…` : '正在预热项目资料、技能和正式正文缓存…'
    const context: RangeReviewContext = { ...sharedContextOf(run), reviewReasoningEffort: 'disabled', scopeChapters }
    const failure = await requestAi(
      { task: 'short-drama-review-cache-warmup', clientKey: RUN_KEY, settings: REVIEW_SETTINGS, context },
      { signal, clientTaskId: `${run.clientTaskId}:cache-warmup:chunk:${index}` },
    ).then(({ result }) => (result.ready ? '' : '上游未确认缓存预热'), errorMessage)
    if (signal.aborted) return
    if (!failure) continue
    noteIncident(run, {
      id: `cache-warmup-failed:${live.key.batchId}:${index}`,
      reason: 'cache-warmup-failed',
      channel: 'renderer',
      title: `${isDeepSeekV4Model(run.model) ? 'DeepSeek ' : ''}缓存预热未完成`,
      detail: `${failure}；真实五专项将继续执行，不影响检查覆盖。`,
    })
  }
}

/** The findings of all chunks stand, but nobody has compared episodes that lie far apart. */
function noteUncombined(run: Run, { checkId, label }: CheckJob): void {
  noteIncident(run, {
    id: `synthesis-skipped:${run.live.key.batchId}:${checkId}`,
    reason: 'synthesis-skipped',
    channel: 'global',
    title: `${label}：没有整体汇总`,
    detail:
      '集数太多，模型一次读不完，各段结果直接合并；相隔很远的两集之间的问题可能没有查到。换用窗口更大的模型可以汇总。',
  })
}

async function readRange(run: Run, job: CheckJob, specialty: RangeSpecialty, chunks: Chunks): Promise<SpecialtyResult> {
  const effort = isGpt56SolModel(run.model) && { reviewReasoningEffort: 'high' as const }
  async function ask(part: string, fields: Pick<RangeReviewContext, 'scopeChapters' | 'chunkReviews'>) {
    const label = chunks.length > 1 ? `${job.label} · ${part}` : job.label
    const context = { ...sharedContextOf(run), ...effort, ...fields }
    const { result } = await askForCheck(run, { ...job, label }, { task: specialty.task, context })
    return result
  }

  if (chunks.length === 1) return ask('', { scopeChapters: scopeOf(run) })
  const readings: SpecialtyResult[] = []
  for (const [index, scopeChapters] of chunks.entries()) {
    // Another model may cut the range in other places.
    const stage = chunkStageOf(specialty, scopeChapters)
    readings.push(await once(run, stage, () => ask(`第 ${index + 1}/${chunks.length} 段`, { scopeChapters })))
  }
  const chunkReviews = readings.map(({ globalReview }) => globalReview)
  const scopeChapters = buildGlobalReviewSynthesisEvidenceScope(scopeOf(run), chunkReviews)
  const merged = mergeSpecialtyReviews(chunkReviews)
  const canCombine = fitsSynthesis(await readReviewLine(run.model), { scopeChapters, chunkReviews }, run.basis)
  if (merged && !canCombine) noteUncombined(run, job)
  const synthesis: SpecialtyResult =
    merged && !canCombine
      ? { globalReview: merged, auditEvents: [] }
      : await ask('汇总', { scopeChapters, chunkReviews })
  const { globalReview } = synthesis
  const results = [...readings, synthesis]
  // The synthesis sees only the quotations of findings, from which no ledger of every episode can be written.
  const emotionRhythmLedger = merged?.emotionRhythmLedger ?? globalReview.emotionRhythmLedger
  return {
    globalReview: { ...globalReview, emotionRhythmLedger },
    auditEvents: results.flatMap(({ auditEvents }) => auditEvents),
    ...(results.some(({ truncated }) => truncated) && { truncated: true }),
  }
}

async function runSpecialty(run: Run, specialty: RangeSpecialty, chunks: Chunks): Promise<RangeReview[]> {
  const job: CheckJob = { checkId: specialty.id, label: specialty.label, channel: 'global' }
  try {
    const result = await once(run, stageOf(specialty), () => readRange(run, job, specialty, chunks))
    const applied = { specialtyId: specialty.id, taskId: taskIdOf(run, job), episodes: run.episodes }
    if (findCheck(run.live.report, specialty.id)?.status !== 'completed') {
      await run.live.change((report) => applySpecialtyReviewToBatchReport(report, applied, result))
    }
    return [withoutDismissed(run.live.report, result.globalReview)]
  } catch (error) {
    await failCheck(run, job, error)
    return []
  }
}

/** Answers what the specialties that succeeded have found together. */
export async function reviewRange(run: Run): Promise<RangeReview | undefined> {
  const chunks = await planChunks(run)
  const isAllSaved = RANGE_SPECIALTIES.every((specialty) => restored(run, stageOf(specialty)))
  if (!isAllSaved && keepsCache(run.store, run.project.id, run.model)) await warmUp(run, chunks)

  let ended = 0
  function showProgress(): void {
    run.state.progressLabel.value = `正在通读 ${run.episodes.size} 集：${ended}/${RANGE_SPECIALTIES.length} 个范围专项已结束`
  }
  showProgress()
  const readings = RANGE_SPECIALTIES.map(async (specialty) => {
    const reviews = await runSpecialty(run, specialty, chunks)
    ended++
    showProgress()
    return reviews
  })
  // A failure ends the run only when nothing of it is under way any more.
  await Promise.allSettled(readings)
  return mergeSpecialtyReviews((await Promise.all(readings)).flat())
}

/*
 * Keeps an extraction run as stored state that can be stopped and taken up again: the text is cut
 * into chunks at the start, then `next` and `accept` alternate until no open chunk or visual is
 * left. `next` records the id of the step it hands out, and `accept` finds the chunk or visual
 * again from that id. Changes are saved through `#save`, which raises `revision`, and
 * `acknowledge` compares that number with the one its caller saw. What `pause` notes as error and
 * failed step stays on the run until `resume` clears it or skips the failed part.
 */
import { isOfText, type Renamed, sourceMarkOf } from '@shared/chapters/source-mark'
import { isOneOf, isRecord, nowIso } from '@shared/values'
import { type AssetExtractionType, assetExtractionTypes } from '../types'
import {
  ASSET_EXTRACTION_MODES,
  type AssetExtractionInput,
  type AssetExtractionView,
  type ExtractionChapter,
} from '../view'
import { acceptChunkResult, CHUNK_TOO_DENSE } from './accept'
import { buildChunks } from './chunks'
import { viewOf } from './progress'
import { skipFailedChunk } from './skip'
import { chunkAtStep, visualAtStep } from './step-ids'
import { chunkStep, describeChunkStep, visualStep } from './steps'
import type {
  AssetExtractionPersistence,
  AssetExtractionResult,
  AssetExtractionRun,
  AssetExtractionStep,
} from './types'

/**
 * The wording is also a marker: `resume` compares `run.error` with it to tell a block caused by
 * changed text from any other block. A run saved with a different wording would be treated as
 * blocked for another reason.
 */
export const ASSET_EXTRACTION_SOURCE_CHANGED_ERROR = '正文版本或章节顺序已变化，请保留旧结果审核，并新建全文或增量提取'

/**
 * Limits the chunks that `endRun` names in its error; the count at the start of that message still
 * covers all of them.
 */
const MAX_NAMED_CHUNKS = 3

/** Whether the chapters that a run reads are as they were, whatever they and their people are called by now. */
function hasSameSource(run: AssetExtractionRun, chapters: readonly ExtractionChapter[], renamed: Renamed): boolean {
  // Only chapters that the run reads are compared. A chapter added later, or an edit to one
  // outside `chapterIds`, is filtered out and does not stop the run.
  const read = new Set(run.chapterIds ?? run.chapters.map(({ id }) => id))
  const [before, now] = [run.chapters, chapters].map((all) => all.filter(({ id }) => read.has(id)))
  // Chapters are matched by position, so two that swapped places count as a change even when their
  // texts are the same. The lengths are compared first, which is what makes `now![at].text` sound.
  const isSame = ({ id, text }: ExtractionChapter, at: number) =>
    id === now![at]?.id && isOfText(sourceMarkOf(text), now![at].text, renamed)
  return before!.length === now!.length && before!.every(isSame)
}

function checkChapters(chapters: readonly ExtractionChapter[]): void {
  // An empty title or text passes; only the id must be non-empty.
  const isChapter = (chapter: unknown) =>
    isRecord(chapter) && !!chapter.id && typeof chapter.title === 'string' && typeof chapter.text === 'string'
  // Repeated ids are refused because lookups go by id: `a, b, a` gives a set of 2 against a length
  // of 3. An empty list passes here, so `checkInput` tests for that itself.
  const isValid =
    Array.isArray(chapters) &&
    chapters.every(isChapter) &&
    new Set(chapters.map(({ id }) => id)).size === chapters.length
  if (!isValid) throw new Error('提取正文无效')
}

function checkInput({ projectId, assetType, mode, chapters }: AssetExtractionInput): void {
  if (!projectId || !isOneOf(assetType, assetExtractionTypes) || !Array.isArray(chapters) || !chapters.length) {
    throw new Error('提取项目、类型或正文无效')
  }
  if (!isOneOf(mode, ASSET_EXTRACTION_MODES)) throw new Error('提取模式无效')
  checkChapters(chapters)
}

function switchOffAutoDescriptions(run: AssetExtractionRun): void {
  run.autoDescriptionMode = false
  // The context is replaced, not changed in place, so an object shared with a caller keeps its
  // values.
  run.context = { ...run.context, sceneGraphAutoModeEnabled: false, sceneGraphAutoMode: false }
  // Finished visuals stay because `payloadOf` still takes their descriptions; open ones go, or
  // `next` would hand them out.
  run.visuals = run.visuals.filter(({ done }) => done)
}

/** No step is left: the run is complete, or waits with the prop chunks that were set aside. */
function endRun(run: AssetExtractionRun): void {
  // Numbers are positions among all chunks, so they agree with the scan titles: with chunks 2 and
  // 5 open, the entries begin 分片 2 and 分片 5.
  const deferred = run.chunks.flatMap(({ done, propError }, at) => (done ? [] : `分片 ${at + 1}：${propError}`))
  // `paused` keeps the way open for a retry, since `resume` returns a completed run before it
  // clears `propDeferred`.
  run.status = deferred.length ? 'paused' : 'completed'
  const ending = run.chunks.some(({ skipped }) => skipped) ? '提取已完成，跳过的章节仍未提取' : '提取已完成，等待审核'
  run.description = deferred.length ? '其余正文已扫描，部分道具分片待重试' : ending
  if (!deferred.length) return
  const named = deferred.slice(0, MAX_NAMED_CHUNKS).join('；')
  run.error = `${deferred.length} 个正文分片的道具校验未通过，已保留有效候选；可先审核，或继续任务重试。${named}`
}

/**
 * The state machine of extraction runs. It calls no model and never waits: each operation reads the run, changes it
 * and saves it. Its host asks for the `next` step, runs it, and hands the result to `accept`, one operation at a time.
 */
export class AssetExtractionEngine {
  readonly #persistence: AssetExtractionPersistence

  constructor(persistence: AssetExtractionPersistence) {
    this.#persistence = persistence
  }

  #require(projectId: string, assetType: AssetExtractionType): AssetExtractionRun {
    const run = this.#persistence.read(projectId, assetType)
    if (!run) throw new Error('未找到可恢复的提取任务')
    return run
  }

  #save(run: AssetExtractionRun, changes?: Partial<AssetExtractionRun>): AssetExtractionRun {
    // `revision` is assigned last, so `changes` cannot override it. A key given as `undefined`
    // does clear its field, which is how callers drop an error or a step.
    this.#persistence.write(Object.assign(run, changes, { revision: run.revision + 1 }))
    return run
  }

  start(given: AssetExtractionInput): AssetExtractionView {
    checkInput(given)
    // The run gets its own top level and context, but the chapters array is still the caller's.
    const input = { ...given, context: { ...given.context } }
    const chunks = buildChunks(input)
    // A run without chunks would be reported as completed by the first `next`.
    if (!chunks.length) throw new Error('没有需要提取的正文')
    const run: AssetExtractionRun = {
      ...input,
      id: crypto.randomUUID(),
      startedAt: nowIso(),
      chunks,
      visuals: [],
      status: 'running',
      revision: 0,
      description: '准备扫描',
    }
    if (run.assetType === 'scenes') switchOffAutoDescriptions(run)
    // The first save lifts `revision` from 0 to 1, so that is what the first view shows.
    return viewOf(this.#save(run))
  }

  get(projectId: string, assetType: AssetExtractionType): AssetExtractionView | undefined {
    const run = this.#persistence.read(projectId, assetType)
    return run && viewOf(run)
  }

  /** With `skips`, without the chapter that failed. A refusal because of changed text is saved before it is thrown. */
  resume(
    projectId: string,
    assetType: AssetExtractionType,
    chapters: readonly ExtractionChapter[],
    skips = false,
    renamed: Renamed = [],
  ) {
    const run = this.#require(projectId, assetType)
    // A run blocked by changed text is let through to be compared again, so putting the old text
    // back makes it usable. Any other block holds unless the failed part is to be skipped.
    if (run.blocked && run.error !== ASSET_EXTRACTION_SOURCE_CHANGED_ERROR && !skips)
      throw new Error(run.error || CHUNK_TOO_DENSE)
    checkChapters(chapters)
    if (!hasSameSource(run, chapters, renamed)) {
      const error = ASSET_EXTRACTION_SOURCE_CHANGED_ERROR
      this.#save(run, { blocked: true, error, description: '正文版本已变化，需新建全文或增量提取' })
      throw new Error(error)
    }
    if (run.assetType === 'scenes' && run.autoDescriptionMode) {
      // Both lookups search the open visuals, so they must run before `switchOffAutoDescriptions`
      // removes those. A failed or active chunk step is left alone.
      if (visualAtStep(run, run.failedStep)) run.error = run.failedStep = undefined
      if (visualAtStep(run, run.activeStep)) run.activeStep = undefined
      switchOffAutoDescriptions(run)
      this.#save(run, { description: '已关闭提取中的自动描述，可继续扫描正文' })
    }
    if (run.blocked) {
      this.#save(run, { blocked: undefined, error: undefined, description: '已恢复旧版断点，可继续未完成的提取' })
    }
    if (run.status === 'completed') return viewOf(run)
    // Must come before the next two statements: it finds its chunks by `propDeferred`, the paused
    // status and `failedStep`, which they reset.
    if (skips) skipFailedChunk(run)
    // `next` passes over chunks marked `propDeferred`, so clearing the mark is what brings them
    // back.
    for (const chunk of run.chunks) Object.assign(chunk, { propDeferred: false, propFailures: 0 })
    return viewOf(this.#save(run, { status: 'running', error: undefined, failedStep: undefined }))
  }

  /** Without an error it is the author's pause. */
  pause(projectId: string, assetType: AssetExtractionType, error = '', failedStep?: string): AssetExtractionView {
    const run = this.#require(projectId, assetType)
    if (run.status === 'completed') return viewOf(run)
    // The error of a blocked run decides whether it can ever be resumed.
    if (run.blocked) return viewOf(run.status === 'paused' ? run : this.#save(run, { status: 'paused' }))
    // A step named by the caller wins; otherwise an error is put down to the active step. It is
    // recorded only if an open chunk or visual still stands at that step.
    const step = failedStep ?? (error ? run.activeStep : undefined)
    this.#save(run, {
      status: 'paused',
      error: error || undefined,
      failedStep: chunkAtStep(run, step) || visualAtStep(run, step) ? step : undefined,
      description: error ? '提取已暂停，可继续未完成部分' : '提取已暂停',
    })
    return viewOf(run)
  }

  /** Marks all that was found so far as reviewed. */
  acknowledge(projectId: string, assetType: AssetExtractionType, runId: string, revision: number) {
    const run = this.#require(projectId, assetType)
    // A running run is refused too, since its results may still grow while they are being
    // reviewed.
    if (run.id !== runId || run.revision !== revision || run.status === 'running') {
      throw new Error('提取结果已变化，请刷新审核结果')
    }
    for (const chunk of run.chunks) {
      // Only the number is kept: after 3 reviewed passes, a fourth is the one that
      // `unreviewedPasses` returns.
      chunk.reviewedPasses = chunk.passes.length
      chunk.reviewedComplete = chunk.done
    }
    for (const visual of run.visuals) visual.reviewedDescription = visual.description
    // `#save` adds one to the revision, so acknowledging revision 7 stores 8 in both fields.
    return viewOf(this.#save(run, { reviewedRevision: revision + 1 }))
  }

  next(projectId: string, assetType: AssetExtractionType): AssetExtractionStep | undefined {
    const run = this.#require(projectId, assetType)
    if (run.status !== 'running') return undefined
    // The first open chunk is taken, so asking again without an `accept` in between gives the same
    // step. Visuals wait until no chunk can be handed out.
    const chunk = run.chunks.find(({ done, propDeferred }) => !done && !propDeferred)
    const visual = run.visuals.find(({ done }) => !done)
    const step = chunk ? chunkStep(run, chunk) : visual && visualStep(run, visual)
    if (chunk) run.description = describeChunkStep(run, chunk)
    else if (visual) run.description = `生成场景描述：${visual.scene.name}`
    else endRun(run)
    // Also runs when no step is left, which saves what `endRun` set and clears the active step.
    this.#save(run, { activeStep: step?.id })
    return step
  }

  /** The result of a step that is no longer current changes nothing. */
  accept(projectId: string, assetType: AssetExtractionType, stepId: string, result: AssetExtractionResult) {
    const run = this.#require(projectId, assetType)
    // The match depends on where the chunk stands now, not on `activeStep` or the status, so a
    // result that arrives after a pause is still taken. Without a match nothing is saved and the
    // revision stays.
    const chunk = chunkAtStep(run, stepId)
    const visual = visualAtStep(run, stepId)
    if (chunk) acceptChunkResult(run, chunk, result)
    else if (visual) Object.assign(visual, { done: true, description: result.visualDescription })
    else return viewOf(run)
    return viewOf(this.#save(run, { activeStep: undefined }))
  }
}

// What ties a check in the background to the document that it is about, and to the model.

import { isAiCanceled, streamAi } from '@renderer/ai/client'
import { serializeStoryboardMarkdownToHtml } from '@renderer/markdown/editor-html'
import type { AppStore } from '@renderer/store'
import { persistResults } from '@renderer/store/persist-results'
import { SOFT_CHECK_TIMEOUT_STOP } from '@shared/ai/types'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import { hashStoryboardCheckText } from '@shared/storyboard/check-text'
import { withHeldSections } from '@shared/storyboard/editor-html'
import { findSourceWith } from '@shared/storyboard/script-changes'
import { copyOfRepaired } from '@shared/storyboard/split-document'
import type { StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { nowIso } from '@shared/values'
import { carrySegmentImages, keepCopy } from './segment-images'
import { createSoftCheckGuard, findParallelDocument, storyboardTextOf } from './soft-check-guard'
import { buildSoftCheckRequest, type CheckableDocument, type StoryboardCheckStart } from './soft-check-request'
import type { SoftCheckAnswer, SoftCheckQuestion } from './soft-check-runner'

/** Nothing has changed: its author has gone to another project. */
export class LeftProjectError extends Error {
  constructor() {
    super('离开了这部作品，后台复核没有做完；分镜稿保持不变。')
  }
}

export type SoftCheckLink = ReturnType<typeof createSoftCheckLink>

/** `isRegistered` is false once another run has taken the place of this one. */
export function createSoftCheckLink(
  store: AppStore,
  start: StoryboardCheckStart,
  document: CheckableDocument,
  isRegistered: () => boolean,
) {
  const { projectId, issue, segmentVideo } = start
  const isRepair = issue !== undefined || segmentVideo !== undefined
  const guard = createSoftCheckGuard(store, start, document)
  const stopping = new AbortController()
  let stopReason: Error | undefined
  let isCanceled = false

  function abort(reason: Error): void {
    stopReason ??= reason
    stopping.abort(SOFT_CHECK_TIMEOUT_STOP)
  }

  function cancel(): void {
    isCanceled = true
    abort(new Error('后台软校验已取消。'))
  }

  const renamed = () => renamedIn(store.getProjectWorkspace(projectId))

  /** Nothing may have changed: a check also ends when its author goes to another project. */
  const endedBecause = (change: string) =>
    store.selectedProjectId === projectId ? new Error(change) : new LeftProjectError()

  async function ensureCurrent(): Promise<void> {
    if (isRegistered() && (await guard.isCurrentForSure())) return
    throw endedBecause('分镜、原文或报告已变化，保留当前稿件，不覆盖用户修改。')
  }

  async function generate(question: SoftCheckQuestion): Promise<SoftCheckAnswer> {
    await ensureCurrent()
    if (stopReason) throw stopReason
    try {
      const { text: output, meta } = await streamAi(buildSoftCheckRequest(start, document, question), {
        agent: true,
        isUnasked: !isRepair,
        signal: stopping.signal,
        onProgress: () => guard.isCurrent() || abort(endedBecause('稿件已变化，后台复核已停止。')),
      })
      return {
        output,
        runId: meta.id,
        modelKey: meta.model,
        modelName: meta.modelName,
        modelProtocol: meta.modelProtocol,
      }
    } catch (error) {
      throw stopReason ?? (isAiCanceled(error) ? new Error('后台软校验已停止。') : error)
    }
  }

  function write(output: string, report: StoryboardSoftCheckReport): ChapterParallelDocument | undefined {
    const held = findParallelDocument(store, projectId, document.id)
    if (!held) return undefined
    const updatedAt = nowIso()
    const text = findSourceWith(report, document, start.source, renamed(), segmentVideo)
    const source = text !== undefined && sourceFieldsOf(text)
    if (!isRepair) {
      const outputHash = hashStoryboardCheckText(storyboardTextOf(held))
      const storyboardSoftCheck = { ...report, outputHash }
      return store.upsertChapterParallelDocument(projectId, { ...held, ...source, storyboardSoftCheck, updatedAt })
    }
    const copy = copyOfRepaired(held)
    if (copy) keepCopy(store, projectId, held, copy)
    const content = withHeldSections(serializeStoryboardMarkdownToHtml(output), held.content)
    const outputHash = hashStoryboardCheckText(storyboardTextOf({ content }))
    const storyboardSoftCheck = { ...report, outputHash, repairedHash: outputHash }
    // What the author has ordered for one segment is his work on the whole: no new storyboard takes its place unseen.
    const repaired = { ...held, ...source, content, storyboardSoftCheck, updatedAt, isEdited: true }
    carrySegmentImages(store, projectId, held, repaired)
    return store.upsertChapterParallelDocument(projectId, repaired)
  }

  async function save(text: string, report: StoryboardSoftCheckReport): Promise<void> {
    await ensureCurrent()
    if (isRepair && stopReason) throw stopReason
    const stored = write(text, report)
    if (!stored) throw new Error('分镜已移除，复核结果未写入。')
    guard.expectReport(stored.storyboardSoftCheck)
    await persistResults('复核结果保存失败，请重试保存。')
  }

  return {
    renamed,
    canceled: () => isCanceled,
    isStopped: () => stopReason !== undefined,
    isCurrent: () => !stopReason && isRegistered() && guard.isCurrent(),
    abort,
    cancel,
    generate,
    save,
  }
}

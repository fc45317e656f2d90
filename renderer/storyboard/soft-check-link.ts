// What ties a check in the background to the document that it is about, and to the model.

import { isAiCanceled, streamAi } from '@renderer/ai/client'
import type { AppStore } from '@renderer/store'
import { formerStoryboards } from '@renderer/store/chapters/former-storyboards'
import { persistResults } from '@renderer/store/persist-results'
import { SOFT_CHECK_TIMEOUT_STOP } from '@shared/ai/types'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import { hashStoryboardCheckText } from '@shared/storyboard/check-text'
import { isOfScript } from '@shared/storyboard/present-names'
import { storyboardToOrder } from '@shared/storyboard/present-style'
import { findSourceWith, isScriptChange } from '@shared/storyboard/script-changes'
import { extractStoryboardVideoBlock } from '@shared/storyboard/segment-blocks'
import { isOfOrder } from '@shared/storyboard/split-target'
import { quotesSpeeches } from '@shared/storyboard/told-lines'
import type { StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { createSoftCheckGuard, findParallelDocument, storyboardTextOf } from './soft-check-guard'
import {
  buildSoftCheckRequest,
  type CheckableDocument,
  checkNameOf,
  type StoryboardCheckStart,
} from './soft-check-request'
import type { SoftCheckAnswer, SoftCheckQuestion } from './soft-check-runner'
import { writeRepaired } from './write-repaired'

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

  /** A review changes no text. What it has cost is worth reading also beside a storyboard that was corrected meanwhile. */
  const isWanted = () => (isRepair ? guard.isCurrent() : guard.isSameStoryboard())

  async function ensure(holds: () => boolean | Promise<boolean>): Promise<void> {
    store.flushEditorContent()
    if (isRegistered() && (await holds())) return
    throw new Error('分镜、原文或报告已变化，保留当前稿件，不覆盖用户修改。')
  }

  /** The segment as it was when the script said the same before. It is paid for, and perhaps filmed. */
  function findFormerSegment({ issues }: SoftCheckQuestion): string | undefined {
    if (!segmentVideo || start.context.scriptSplitUserPrompt || !issues.some(isScriptChange)) return undefined
    const lines = issues.flatMap(({ sourceQuote = '' }) => sourceQuote.split('\n'))
    const former = formerStoryboards(projectId).find(
      (held) => held.id === document.id && isOfOrder(held, document) && isOfScript(held, start.source, renamed()),
    )
    const block = former && extractStoryboardVideoBlock(storyboardTextOf(former), segmentVideo)?.block
    return block && lines.every((line) => quotesSpeeches(block, line)) ? block : undefined
  }

  async function generate(asked: SoftCheckQuestion): Promise<SoftCheckAnswer> {
    await ensure(guard.isCurrentForSure)
    if (stopReason) throw stopReason
    const former = findFormerSegment(asked)
    if (former) return { output: former, isFormer: true }
    const { visualStyleProfile } = store.getProjectWorkspace(projectId)
    const question = { ...asked, text: storyboardToOrder({ ...document, content: asked.text }, visualStyleProfile) }
    try {
      const { text: output, meta } = await streamAi(buildSoftCheckRequest(start, document, question), {
        agent: true,
        name: checkNameOf(start),
        signal: stopping.signal,
        onProgress: () => isWanted() || abort(new Error('稿件已变化，后台复核已停止。')),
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
    const source = findSourceWith(report, document, start.source, renamed(), segmentVideo, output)
    if (isRepair) return writeRepaired(store, projectId, held, output, report, source)
    return store.upsertChapterParallelDocument(projectId, {
      ...held,
      ...(source !== undefined && sourceFieldsOf(source)),
      storyboardSoftCheck: { ...report, outputHash: hashStoryboardCheckText(output) },
    })
  }

  async function save(text: string, report: StoryboardSoftCheckReport): Promise<void> {
    await ensure(isRepair ? guard.isCurrentForSure : guard.isSameStoryboard)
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

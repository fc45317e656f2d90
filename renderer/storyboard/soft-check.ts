// Checks and repairs a saved storyboard in the background, while the author reads and writes on.
import { trackAi } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import { deferred } from '@shared/async/waits'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { reportOnScript } from '@shared/storyboard/script-changes'
import { errorMessage } from '@shared/values'
import { findParallelDocument, storyboardTextOf } from './soft-check-guard'
import { createSoftCheckLink, type SoftCheckLink } from './soft-check-link'
import { repairSingleStoryboardIssue, repairStoryboardSegmentOutput } from './soft-check-repairs'
import { type CheckableDocument, checkNameOf, type StoryboardCheckStart } from './soft-check-request'
import { runStoryboardSoftCheck, type SoftCheckResult } from './soft-check-runner'
import { activeSoftCheckRuns, type SoftCheckRun, softCheckRunKey } from './soft-check-runs'

const isCheckable = (document?: ChapterParallelDocument): document is CheckableDocument => !!document?.storyboardOptions

async function perform(
  { source, modelKey, issue, segmentVideo: videoNumber, askToUse }: StoryboardCheckStart,
  document: CheckableDocument,
  link: SoftCheckLink,
): Promise<SoftCheckResult> {
  const { storyboardOptions: options, sourceText: formerSource } = document
  const report = reportOnScript(document, source, link.renamed())
  const originalOutput = report?.originalOutput
  const input = { ...link, source, output: storyboardTextOf(document), options, modelKey, originalOutput, formerSource }
  const toRepair = () => {
    if (report) return { ...input, report }
    throw new Error('请先重新软校验，再修正这份分镜。')
  }
  if (issue) return repairSingleStoryboardIssue({ ...toRepair(), issue })
  if (videoNumber !== undefined) return repairStoryboardSegmentOutput({ ...toRepair(), videoNumber, askToUse })
  return runStoryboardSoftCheck(input, report)
}

function tellOutcome({ issue, segmentVideo, message }: StoryboardCheckStart, { report }: SoftCheckResult): void {
  if (segmentVideo !== undefined) message?.success('目标视频段已重修，原稿已保留；请核对语义效果。')
  else if (issue) message?.success('此镜画面已局部修正，原稿已保留。')
  else if (report.status === 'completed') message?.success(`软校验完成，保留${report.issues.length}条复核提示。`)
  else message?.warning('分镜已保存；后台软校验未完成，请查看复核提示。')
}

/** Starts a full check or a repair. A second run on the same document is refused. */
export function startBackgroundStoryboardCheck(start: StoryboardCheckStart): void {
  const { projectId, issue, segmentVideo, message } = start
  const store = useAppStore()
  store.flushEditorContent()
  const key = softCheckRunKey(projectId, start.document.id)
  if (activeSoftCheckRuns.has(key)) return void message?.warning('该稿件已有后台复核或单镜修正正在运行。')
  const document = findParallelDocument(store, projectId, start.document.id)
  if (!isCheckable(document)) return void message?.warning('没有找到可以复核的自动分镜。')

  const documentId = document.id
  const ended = deferred()
  const link = createSoftCheckLink(store, start, document, () => activeSoftCheckRuns.get(key) === run)
  const run: SoftCheckRun = {
    documentId,
    projectId,
    repairingIssueId: issue?.id,
    repairingSegmentVideo: segmentVideo,
    done: ended.promise,
    cancel: () => store.cancelAiTask(key),
  }
  activeSoftCheckRuns.set(key, run)

  function tellIfCurrent(result: SoftCheckResult): void {
    const held = findParallelDocument(store, projectId, documentId)?.storyboardSoftCheck
    if (link.isStopped() || store.selectedProjectId !== projectId) return
    if (held?.outputHash === result.report.outputHash) tellOutcome(start, result)
  }

  function tellFailure(error: unknown): void {
    start.onError?.(error)
    message?.warning(errorMessage(error))
  }

  const { chapters } = store.getProjectWorkspace(projectId)
  const title = chapters.find(({ id }) => id === document.chapterId)?.title ?? document.title
  // It goes on while its author is anywhere else, so there he can stop it.
  const task = {
    key,
    kind: 'storyboard-check',
    label: `${checkNameOf(start)} · ${title}`,
    panel: 'chapters',
    projectId,
    timeoutMs: 0,
    isOneOrder: true,
    onCancel: link.cancel,
  }
  trackAi(task, () => perform(start, document, link))
    .then(tellIfCurrent)
    .catch(tellFailure)
    .finally(() => {
      if (activeSoftCheckRuns.get(key) === run) activeSoftCheckRuns.delete(key)
      ended.resolve()
    })
}

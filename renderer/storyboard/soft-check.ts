// Checks and repairs a saved storyboard in the background, while the author reads and writes on.
import { useAppStore } from '@renderer/store'
import { deferred } from '@shared/async/waits'
import type { ProjectContext } from '@shared/ai/tasks/common'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { SkillDefinition } from '@shared/skills/types'
import type { ScriptSplitSourceContext } from '@shared/storyboard/split-context'
import type { StoryboardSoftCheckIssue } from '@shared/storyboard/types'
import { errorMessage } from '@shared/values'
import type { MessageApi } from 'naive-ui'
import { createSoftCheckLink } from './soft-check-link'
import { repairSingleStoryboardIssue, repairStoryboardSegmentOutput } from './soft-check-repairs'
import { runStoryboardSoftCheck, type SoftCheckResult } from './soft-check-runner'
import { activeSoftCheckRuns, type SoftCheckRun, softCheckRunKey } from './soft-check-runs'
import { findParallelDocument } from './soft-check-guard'

export interface StoryboardCheckStart {
  document: ChapterParallelDocument
  projectId: string
  /** The episode's text that the storyboard was made from. */
  source: string
  /** `hashNormalizedEditorContent` of the episode, taken when that text was read. */
  formalSourceHash: string
  /** As for a split with the document's options. The author's instruction for a repair is its `scriptSplitUserPrompt`. */
  context: ScriptSplitSourceContext & ProjectContext
  /** The model line to ask. */
  modelKey: string
  skill: Pick<SkillDefinition, 'id'>
  /** Repair this one issue of the report instead of a full check. */
  issue?: StoryboardSoftCheckIssue
  /** Make this video segment anew instead of a full check. */
  segmentVideo?: number
  /** Without it the run says nothing. */
  message?: Pick<MessageApi, 'success' | 'warning'>
}

function tellOutcome({ issue, segmentVideo, message }: StoryboardCheckStart, { report }: SoftCheckResult): void {
  if (segmentVideo !== undefined) message?.success('目标视频段已重修，原稿已保留；请核对语义效果。')
  else if (issue) message?.success('此镜画面已局部修正，原稿已保留。')
  else if (report.status === 'completed') message?.success(`软校验完成，保留${report.issues.length}条复核提示。`)
  else message?.warning('分镜已保存；后台软校验未完成，请查看复核提示。')
}

/** Starts a full check or a repair. A second run on the same document is refused. */
export function startBackgroundStoryboardCheck(start: StoryboardCheckStart): void {
  const { projectId, source, modelKey, issue, segmentVideo: videoNumber, message } = start
  const store = useAppStore()
  store.flushEditorContent()
  const key = softCheckRunKey(projectId, start.document.id)
  if (activeSoftCheckRuns.has(key)) return void message?.warning('该稿件已有后台复核或单镜修正正在运行。')
  const document = findParallelDocument(store, projectId, start.document.id)
  if (!document?.storyboardOptions) return void message?.warning('分镜已移除，复核结果未写入。')

  const ended = deferred()
  const link = createSoftCheckLink(store, start, document, () => activeSoftCheckRuns.get(key) === run)
  const run: SoftCheckRun = {
    documentId: document.id,
    projectId,
    repairingIssueId: issue?.id,
    repairingSegmentVideo: videoNumber,
    done: ended.promise,
    cancel: link.cancel,
  }

  function perform(): Promise<SoftCheckResult> {
    const report = document?.storyboardSoftCheck
    const input = { ...link, source, modelKey, originalOutput: report?.originalOutput }
    if (!issue && videoNumber === undefined) return runStoryboardSoftCheck(input, report)
    if (!report) throw new Error('请先重新软校验，再修正这份分镜。')
    return issue
      ? repairSingleStoryboardIssue({ ...input, report, issue })
      : repairStoryboardSegmentOutput({ ...input, report, videoNumber })
  }

  activeSoftCheckRuns.set(key, run)
}

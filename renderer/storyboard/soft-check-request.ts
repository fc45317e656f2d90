import type { AiRequest } from '@renderer/ai/client'
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import type { SourceMark } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import type { SkillDefinition } from '@shared/skills/types'
import { extractNextSegmentContinuityHead, extractPreviousSegmentContinuityTail } from '@shared/storyboard/continuity'
import { resolveStoryboardSegmentRepairScope } from '@shared/storyboard/repair-scope'
import { storyboardVideoBlocks } from '@shared/storyboard/segment-blocks'
import type { ScriptSplitPhaseContext } from '@shared/storyboard/split-context'
import {
  SCRIPT_SPLIT_TASK,
  STORYBOARD_FOCUSED_EXECUTION_PROFILE,
  STORYBOARD_SEGMENT_REPAIR_PHASE,
} from '@shared/storyboard/split-profiles'
import type { StoryboardOptions, StoryboardSoftCheckIssue } from '@shared/storyboard/types'
import type { MessageApi } from 'naive-ui'
import type { AskToUse } from './soft-check-repairs'
import type { SoftCheckQuestion } from './soft-check-runner'
import { softCheckRunKey } from './soft-check-runs'

export type CheckableDocument = ChapterParallelDocument & { storyboardOptions: StoryboardOptions }

export interface StoryboardCheckStart {
  document: ChapterParallelDocument
  projectId: string
  /** The episode's text that the storyboard was made from. */
  source: string
  /** Of the episode's own text, taken when it was read. */
  formalSourceHash: SourceMark
  /** As for a split with the document's options. The author's instruction for a repair is its `scriptSplitUserPrompt`. */
  context: ScriptSplitTaskContext
  /** The model line to ask. */
  modelKey: string
  skill: Pick<SkillDefinition, 'id'>
  /** Repair this one issue of the report instead of a full check. */
  issue?: StoryboardSoftCheckIssue
  /** Make this video segment anew instead of a full check. */
  segmentVideo?: number
  /** For a segment made anew that breaks a rule. Without it such a text is refused. */
  askToUse?: AskToUse
  /** Without it the run says nothing. */
  message?: Pick<MessageApi, 'success' | 'warning'>
  onError?: (error: unknown) => void
}

/** What a model is told of the segment that it writes anew, and of its two neighbours. */
function segmentRepairContext(
  { storyboardOptions, storyboardSegmentPlans }: CheckableDocument,
  { text, issues, removed = [] }: SoftCheckQuestion,
  videoNumber: number,
  userInstruction: string,
): ScriptSplitPhaseContext {
  // One that was taken out leaves its number free, and one that will be is no neighbour any more.
  const left = storyboardVideoBlocks(text).filter(({ video }) => video === videoNumber || !removed.includes(video))
  const at = left.findIndex(({ video }) => video === videoNumber)
  const [previous = '', target = '', next = ''] = [-1, 0, 1].map((step) => left[at + step]?.block)
  return {
    scriptSplitExecutionProfile: STORYBOARD_FOCUSED_EXECUTION_PROFILE,
    scriptSplitPhase: STORYBOARD_SEGMENT_REPAIR_PHASE,
    scriptSplitSegmentRepairScope: resolveStoryboardSegmentRepairScope(
      storyboardOptions,
      target,
      issues,
      userInstruction,
      storyboardSegmentPlans,
      videoNumber,
    ),
    scriptSplitSegmentRepairTarget: {
      videoNumber,
      currentSegmentMarkdown: target,
      segmentIssues: issues,
      userInstruction,
    },
    scriptSplitFocusedPreviousTail: extractPreviousSegmentContinuityTail(previous),
    scriptSplitSegmentNextHead: extractNextSegmentContinuityHead(next),
  }
}

/** The storyboard was made by the author's wish, which stays true for whoever checks or repairs it later. */
function wishFor({ storyboardUserPrompt: wish = '' }: CheckableDocument, instruction: string): string {
  return instruction && wish ? `本段重修要求：${instruction}\n\n整份分镜的要求：${wish}` : instruction || wish
}

/** In the list of tasks, and for whoever closes the window meanwhile. */
export const checkNameOf = ({ issue, segmentVideo }: StoryboardCheckStart) =>
  issue || segmentVideo !== undefined ? '重修分镜' : '软校验'

export function buildSoftCheckRequest(
  { projectId, context, modelKey, skill, issue, segmentVideo }: StoryboardCheckStart,
  document: CheckableDocument,
  question: SoftCheckQuestion,
): AiRequest<typeof SCRIPT_SPLIT_TASK> {
  const { phase, text, issues, timeLimitMs } = question
  const instruction = segmentVideo === undefined ? '' : (context.scriptSplitUserPrompt ?? '')
  return {
    task: SCRIPT_SPLIT_TASK,
    clientKey: softCheckRunKey(projectId, document.id),
    skillExecutionPolicy: { mode: 'required', requiredSkillIds: [skill.id] },
    settings: {
      provider: CLOUD_PROVIDER,
      model: modelKey,
      modelSelectionMode: 'manual',
      aiTimeoutSeconds: timeLimitMs / 1000,
    },
    context: {
      ...context,
      scriptSplitUserPrompt: wishFor(document, instruction),
      scriptSplitMode: 'skill-native',
      scriptSplitSoftCheckOutput: text,
      scriptSplitSoftCheckIssues: issues,
      scriptSplitSoftCheckTimeoutMs: timeLimitMs,
      ...(segmentVideo === undefined
        ? { scriptSplitPhase: `storyboard-soft-${phase}`, scriptSplitSoftCheckPhase: phase }
        : segmentRepairContext(document, question, segmentVideo, instruction)),
      ...(issue && { scriptSplitSoftCheckWindowed: true }),
    },
    failureText: '后台软校验启动失败。',
  }
}

// The focused route: a plan of all segments first, then batch by batch only what each segment needs.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { STORYBOARD_MODULES } from '@shared/storyboard/catalog'
import { buildCompletedSegmentsDigest, extractPreviousSegmentContinuityTail } from '@shared/storyboard/continuity'
import type { StoryboardFocusedBatch } from '@shared/storyboard/focused-batches'
import {
  assembleFocusedStoryboardDocument,
  buildFocusedBatchCheckpointMarkdown,
  extractStoryboardSegmentBatchOutput,
  type StoryboardSegmentBatchOutput,
} from '@shared/storyboard/focused-documents'
import { parseStoryboardFocusedPlan, type StoryboardFocusedPlan } from '@shared/storyboard/focused-plan'
import { extractStoryboardScreenplayDialogue } from '@shared/storyboard/screenplay-plan'
import { twoDigits } from '@shared/storyboard/segments'
import type { ScriptSplitPhaseContext } from '@shared/storyboard/split-context'
import type { SplitAuthor } from '@shared/storyboard/split-document'
import { STAGED_PROFILES } from '@shared/storyboard/split-profiles'
import type { StoryboardOptions, StoryboardRouteId } from '@shared/storyboard/types'
import { errorMessage } from '@shared/values'
import type { SplitAnswer } from '../documents'
import { BatchFormatError, SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS } from '../requests'
import type { SplitPhases } from './types'
import { saveWholeDocument } from './whole-document'

const { profile, first, later } = STAGED_PROFILES.focused
const STAGED = { scriptSplitMode: 'skill-staged', scriptSplitExecutionProfile: profile } as const

/** The plan, and who wrote it. A plan that cannot be read is asked for again with the reason. */
async function askForPlan(run: SplitPhases, options: StoryboardOptions): Promise<[StoryboardFocusedPlan, SplitAnswer]> {
  const expectedDialogues =
    options.sourceMode === 'screenplay' ? extractStoryboardScreenplayDialogue(run.sourceText, options) : undefined
  let feedback = ''
  for (let attempt = 1; attempt <= SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS; attempt++) {
    const answer = await run.ask({
      label: feedback ? '聚焦规划阶段' : 'Skill 第一段',
      modelKey: run.modelKey,
      context: {
        ...STAGED,
        scriptSplitPhase: first,
        ...(feedback && { scriptSplitPlanValidationFeedback: feedback }),
      },
    })
    try {
      return [parseStoryboardFocusedPlan(answer.output, options, { expectedDialogues }), answer]
    } catch (error) {
      feedback = errorMessage(error)
    }
  }
  throw new Error(`自动分镜阶段1规划无效：${feedback}`)
}

function describeBatch({ batchIndex, totalBatches, videoNumbers, modules, useWuxi }: StoryboardFocusedBatch): string {
  const range = [...new Set([videoNumbers[0], videoNumbers.at(-1)])].map((video) => twoDigits(video ?? 0)).join('–')
  const labelOf = (id: StoryboardRouteId) => STORYBOARD_MODULES.find((module) => module.id === id)?.label ?? '情绪爆发'
  const labels = [...modules.map(labelOf), ...(useWuxi ? ['武戏'] : [])]
  return `第 ${batchIndex}/${totalBatches} 批 · 视频 ${range} · ${labels.join('、') || '纯文戏'}`
}

/** One batch of segments. A reply that lacks some of them is asked for once more. */
async function askForBatch(
  run: SplitPhases,
  { videoNumbers, batchIndex, isFinalBatch }: StoryboardFocusedBatch,
  modelKey: string,
  context: ScriptSplitPhaseContext,
): Promise<[StoryboardSegmentBatchOutput, SplitAuthor]> {
  const label = `聚焦分镜第 ${batchIndex} 批`
  let failure = ''
  for (let attempt = 1; attempt <= SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS; attempt++) {
    try {
      const answer = await run.ask({ label, modelKey, context, attempt })
      try {
        return [extractStoryboardSegmentBatchOutput(answer.output, videoNumbers, isFinalBatch), answer]
      } catch (error) {
        failure = errorMessage(error)
      }
    } catch (error) {
      if (!(error instanceof BatchFormatError)) throw error
      failure = error.message
      if (attempt < SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS) {
        run.message?.warning(`${label}结构未通过，正在使用同一线路重试一次。`)
      }
    }
  }
  throw new Error(`自动分镜第 ${batchIndex} 批校验失败：${failure}`)
}

export async function runFocused(run: SplitPhases, options: StoryboardOptions): Promise<ChapterParallelDocument> {
  const { documents, message } = run
  const [plan, planner] = await askForPlan(run, options)
  const { planMarkdown, segments, batches, bucketingWarnings } = plan
  if (bucketingWarnings?.length) message?.warning(bucketingWarnings.join('\n'))
  documents.planSegments(segments.map(({ video, title, modules, useWuxi }) => ({ video, title, modules, useWuxi })))

  const finished: string[] = []
  let selfCheck = ''
  let author: SplitAuthor = planner
  const saveCheckpoint = (next: string) =>
    documents.saveCheckpoint(
      buildFocusedBatchCheckpointMarkdown(planMarkdown, finished, finished.length, segments.length, next),
      author,
    )
  saveCheckpoint(`正在准备 ${segments.length} 个视频段的聚焦分批生成。`)
  message?.info(`聚焦规划完成，将按模块相似度自动生成 ${batches.length} 批。`)

  for (const [index, batch] of batches.entries()) {
    run.describe(describeBatch(batch))
    const digest = buildCompletedSegmentsDigest(finished.map((block) => ({ block })))
    const tail = extractPreviousSegmentContinuityTail(finished.at(-1) ?? '')
    const [delivered, writer] = await askForBatch(run, batch, author.modelKey, {
      ...STAGED,
      scriptSplitPhase: later,
      scriptSplitFocusedBatchScope: batch,
      scriptSplitFocusedPlanMarkdown: planMarkdown,
      ...(digest && { scriptSplitFocusedCompletedDigest: digest }),
      ...(tail && { scriptSplitFocusedPreviousTail: tail }),
    })
    finished.push(...delivered.extractedVideos.map(({ block }) => block))
    selfCheck = delivered.selfCheckMarkdown
    author = writer
    const next = batches[index + 1]
    if (next) {
      const from = twoDigits(next.videoNumbers[0] ?? 0)
      saveCheckpoint(`正在准备第 ${next.batchIndex}/${batches.length} 批（视频 ${from} 起）。`)
    }
  }
  return saveWholeDocument(run, assembleFocusedStoryboardDocument(planMarkdown, finished, selfCheck), author)
}

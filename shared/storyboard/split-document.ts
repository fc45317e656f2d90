// What the documents of a split say of their making.
import { readDocument } from '@shared/ai/manuscript'
import { conflictCopyOf } from '@shared/chapters/conflict-copy'
import { isOfText, markIn, sourceFieldsOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument, StoryboardContinuityInput } from '@shared/chapters/types'
import type { AiRunRecord } from '@shared/knowledge/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { isConflictCopy } from '@shared/text/title-marks'
import { choice } from '@shared/values'
import type { EpisodeText } from './episode-context'
import { extractFenweiSegmentNumbers } from './fenwei-batches'
import { inStoryboardForm } from './heading-forms'
import { resolveAutomaticStoryboardDuration } from './source-context'
import { buildRecoveryCopy, isRecoveryCopy, stripSplitNotices } from './split-notices'
import {
  AUTO_STORYBOARD_SKILL_ID,
  isAutomaticStoryboardSkillId,
  knownSplitSkill,
  stagedSplitKindOf,
} from './split-profiles'
import type { SplitSkill } from './split-target'
import type { StoryboardOptions } from './types'
import { isIncompleteScriptSplitDocument } from './unfinished'
import { compileScriptSplitProductionDocument } from './units/compile'

/** Who wrote a text. */
export interface SplitAuthor {
  modelKey: string
  meta?: Pick<AiRunRecord, 'id' | 'modelProtocol'>
}

export interface SplitFacts {
  skill: SplitSkill
  source: EpisodeText
  options?: StoryboardOptions
  userPrompt?: string
  previousEpisode?: StoryboardContinuityInput
  visualStyle?: string
  resumed?: ChapterParallelDocument
}

export function splitDocumentFields(
  { skill, source, options, userPrompt, previousEpisode, visualStyle, resumed }: SplitFacts,
  { modelKey, meta }: SplitAuthor,
) {
  return {
    chapterId: source.chapter.id,
    kind: 'script-split' as const,
    skillId: skill.id,
    skillName: skill.name,
    skillVersion: skill.version || undefined,
    skillScope: skill.scope,
    ...(options && { storyboardDuration: options.duration, storyboardOptions: options }),
    ...(userPrompt && { storyboardUserPrompt: userPrompt }),
    visualStyle,
    storyboardContinuitySource: previousEpisode,
    modelKey,
    modelProtocol: choice(meta?.modelProtocol, ['responses', 'chat-completions'], undefined),
    // A candidate screenplay comes from the episode's own text, too, and is as new as that. One that goes on is as old as its half.
    ...sourceFieldsOf(resumed?.sourceText || getPlainTextFromEditorContent(source.chapter.content)),
  }
}

/** Whether it keeps text that was received for what the other document holds as a whole, and nothing of the author's. */
export function isCopyFor(copy: ChapterParallelDocument, finished: ChapterParallelDocument): boolean {
  return (
    isRecoveryCopy(copy.content) &&
    !copy.isEdited &&
    copy.chapterId === finished.chapterId &&
    copy.skillId === finished.skillId &&
    copy.modelKey === finished.modelKey &&
    isOfText(markIn(copy), finished.sourceText ?? '') &&
    resolveAutomaticStoryboardDuration(copy) === resolveAutomaticStoryboardDuration(finished)
  )
}

/**
 * Whether a run that began at `startedAt` has found it as what an earlier one had left of the same storyboard, and the
 * author has not worked on it.
 */
export function isAbandonedCheckpoint(
  document: ChapterParallelDocument,
  finished: ChapterParallelDocument,
  startedAt: string,
): boolean {
  const duration = resolveAutomaticStoryboardDuration(finished)
  return (
    document.chapterId === finished.chapterId &&
    document.skillId === finished.skillId &&
    resolveAutomaticStoryboardDuration(document) === duration &&
    (!duration || document.modelKey === finished.modelKey) &&
    document.generatedAt <= startedAt &&
    !document.isEdited &&
    !isRecoveryCopy(document.content) &&
    !isConflictCopy(document) &&
    isIncompleteScriptSplitDocument(document.content)
  )
}

/** Of what failed runs have left of one storyboard, all that another one of them holds as a whole. */
export function repeatedLeftovers(documents: readonly ChapterParallelDocument[]): ChapterParallelDocument[] {
  const leftovers = documents
    .filter((one) => !one.isEdited && !isConflictCopy(one) && isIncompleteScriptSplitDocument(one.content))
    .map((document) => {
      const { chapterId, skillId, modelKey, title, content } = document
      // The author was told under which title a text is kept.
      const key = [chapterId, skillId, modelKey, title, resolveAutomaticStoryboardDuration(document)].join('\0')
      return { document, key, text: stripSplitNotices(getScriptSplitTextFromEditorContent(content)) }
    })
  return leftovers
    .filter(({ key, text }, at) =>
      leftovers.some(
        (other, place) => other.key === key && (other.text === text ? place < at : other.text.includes(text)),
      ),
    )
    .map(({ document }) => document)
}

/** A refusal, or an answer to something else, is no document, and takes no finished one's place. */
export function assertHasSegments({ id: skillId }: Pick<SplitSkill, 'id'>, text: string, isRemade: boolean): void {
  if (!knownSplitSkill(skillId)) return
  // An automatic storyboard is read by its video segments, whichever skill has written it.
  if (stagedSplitKindOf(skillId) === 'fenwei' && extractFenweiSegmentNumbers(text).length) return
  const readers = isAutomaticStoryboardSkillId(skillId) ? [skillId, AUTO_STORYBOARD_SKILL_ID] : [skillId]
  const input = { documentId: 'answer', sourceHash: 'answer', contentText: text }
  if (readers.some((reader) => compileScriptSplitProductionDocument({ ...input, skillId: reader }).units.length)) return
  throw new Error(`AI 的回答里没有分镜${isRemade ? '，原来的拆分稿保持不变' : ''}。`)
}

/**
 * What the author has written lives on beside the text that takes its place, also when that happened in another window
 * since the run was ordered. `before` holds the documents as they were then.
 */
export function copyOfChanged(
  replaced: ChapterParallelDocument | undefined,
  before: readonly ChapterParallelDocument[],
): ChapterParallelDocument | undefined {
  const seen = replaced && before.find(({ id }) => id === replaced.id)
  const textOf = ({ content }: ChapterParallelDocument) => getScriptSplitTextFromEditorContent(content)
  if (!replaced) return undefined
  const isSame = seen && (seen.content === replaced.content || textOf(seen) === textOf(replaced))
  return isSame && !seen.isEdited ? undefined : conflictCopyOf(replaced)
}

/** The report keeps the text before the first repair only. What the author has written since lives on beside the next. */
export function copyOfRepaired(document: ChapterParallelDocument): ChapterParallelDocument | undefined {
  const { originalOutput, repairedHash, outputHash } = document.storyboardSoftCheck ?? {}
  return originalOutput === undefined || repairedHash === outputHash ? undefined : conflictCopyOf(document)
}

/** Text that was cut off or refused, as its author finds it. */
export function recoveryCopyOf(received: string, isStoryboard: boolean): string {
  const text = readDocument(received) || received
  return buildRecoveryCopy(isStoryboard ? inStoryboardForm(text) : text)
}

/** Ends a message of failure with the place where the author finds the text. */
export const keptTextNote = (reason: string, text: string, title: string) =>
  `${reason.replace(/。$/, '')}；已收到的 ${text.length} 字已保存到“${title}”，本次不自动重新计费生成。`

import { storedMark } from '@shared/chapters/source-mark'
import type {
  ChapterParallelDocument,
  StoryboardContinuityInput,
  StoryboardContinuitySource,
  StoryboardDocumentContext,
} from '@shared/chapters/types'
import { SKILL_SCOPES } from '@shared/skills/types'
import {
  asRecord,
  asText,
  choice,
  dropUndefined,
  finiteNumber,
  idText,
  nowIso,
  scalarText,
  storedId,
  trimmedText,
} from '@shared/values'
import { isStoryboardDuration } from './catalog'
import { parseStoryboardOptionsSnapshot } from './options'
import { normalizeStoryboardSegmentPlans } from './segment-plans'
import { normalizeStoryboardSoftCheckReport } from './soft-check-report'

export const MAX_STORYBOARD_USER_PROMPT_LENGTH = 4000
const UNNAMED_SKILL = '未命名 Skill'

export function normalizeStoryboardContinuitySource(value: unknown): StoryboardContinuitySource | undefined {
  const stored = asRecord(value)
  const chapterId = trimmedText(stored.chapterId)
  const sourceHash = trimmedText(stored.sourceHash)
  return chapterId && sourceHash ? { chapterId, title: trimmedText(stored.title), sourceHash } : undefined
}

export function normalizeStoryboardContinuityInput(value: unknown): StoryboardContinuityInput | undefined {
  const input = asRecord(value)
  const source = normalizeStoryboardContinuitySource(input)
  const sourceText = trimmedText(input.sourceText)
  if (input.kind !== 'formal-source' || !source || !sourceText) return undefined
  return { kind: 'formal-source', ...source, sourceText }
}

/** The storyboard members of a document; each is present only when valid. */
export function normalizeStoryboardDocumentContext(value: unknown): StoryboardDocumentContext {
  const stored = asRecord(value)
  const storyboardOptions = parseStoryboardOptionsSnapshot(stored.storyboardOptions) ?? undefined
  const plans = normalizeStoryboardSegmentPlans(stored.storyboardSegmentPlans, storyboardOptions)
  return dropUndefined({
    storyboardOptions,
    storyboardSegmentPlans: plans?.length ? plans : undefined,
    storyboardContinuitySource: normalizeStoryboardContinuitySource(stored.storyboardContinuitySource),
    storyboardSoftCheck: normalizeStoryboardSoftCheckReport(stored.storyboardSoftCheck) ?? undefined,
    storyboardUserPrompt: trimmedText(stored.storyboardUserPrompt, MAX_STORYBOARD_USER_PROMPT_LENGTH) || undefined,
    visualStyle: typeof stored.visualStyle === 'string' ? stored.visualStyle : undefined,
    isEdited: stored.isEdited === true || undefined,
    madeStyle: typeof stored.madeStyle === 'string' ? stored.madeStyle : undefined,
    sourceMark: storedMark(stored.sourceMark) || undefined,
    sourceText: asText(stored.sourceText) || undefined,
  })
}

/** Rebuilt from the known members only. */
export function normalizeChapterParallelDocument(value: unknown): ChapterParallelDocument {
  const stored = asRecord(value)
  const context = normalizeStoryboardDocumentContext(stored)
  const skillId = trimmedText(stored.skillId)
  const skillName = trimmedText(stored.skillName) || skillId || UNNAMED_SKILL
  const duration = context.storyboardOptions?.duration ?? stored.storyboardDuration
  const generatedAt = asText(stored.generatedAt)
  const updatedAt = asText(stored.updatedAt)
  const createdAt = asText(stored.createdAt) || generatedAt || updatedAt || nowIso()
  return dropUndefined<ChapterParallelDocument>({
    id: storedId(stored.id, 'parallel'),
    chapterId: idText(stored.chapterId),
    kind: 'script-split',
    title: trimmedText(stored.title) || `拆分稿 · ${skillName}`,
    content: asText(stored.content),
    skillId,
    skillName,
    storyboardDuration: isStoryboardDuration(duration) ? duration : undefined,
    skillVersion: scalarText(stored.skillVersion) || undefined,
    ...context,
    skillScope: choice(stored.skillScope, SKILL_SCOPES, 'builtin'),
    modelKey: trimmedText(stored.modelKey),
    modelProtocol: choice(stored.modelProtocol, ['responses', 'chat-completions'], undefined),
    sourceChapterContentHash: asText(stored.sourceChapterContentHash),
    sourceChapterCharacterCount: Math.max(0, finiteNumber(stored.sourceChapterCharacterCount) ?? 0),
    aiRunId: idText(stored.aiRunId) || undefined,
    createdAt,
    generatedAt: generatedAt || createdAt,
    updatedAt: updatedAt || generatedAt || createdAt,
  })
}

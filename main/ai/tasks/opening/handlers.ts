import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { withoutFence } from '@shared/ai/manuscript'
import type { WholeOpeningKind } from '@shared/ai/tasks/opening'
import { readStoryOpeningResult } from '@shared/opening/read-opening'
import {
  DEFAULT_CONFIRMATION_QUESTION,
  type OpeningStageDraft,
  readOpeningStageDraft,
} from '@shared/opening/stage-draft'
import type { StoryOpeningResult } from '@shared/opening/types'
import { buildDramaFinalizePrompt, buildDramaOpeningPrompt, buildDramaStagePrompt } from './drama-prompts'
import { normalizeShortDramaOpeningResult } from './drama-result'
import { buildNovelFinalizePrompt, buildNovelOpeningPrompt, buildNovelStagePrompt } from './novel-prompts'

type ResultHandler = AiTaskHandler<WholeOpeningKind>
type Prompted = Pick<ResultHandler, 'name' | 'buildPrompt'>

const OPENING = {
  outputType: 'json',
  defaultCapabilities: ['settings', 'workflow', 'worldview', 'characters', 'relations', 'outline', 'project-skills'],
} as const

const DRAMA_STAGE_TITLE = '微短剧开书阶段草案'
const OUTLINE_REQUIRED = '当前前端未允许手动导入集纲，不能跳过生成'

const readResult = (reply: string) => readStoryOpeningResult(extractJsonObject(reply))

function missingDocuments({ workflowDocuments }: StoryOpeningResult): string[] {
  const required = ['task_plan', 'novel_setting'] as const
  return required.filter((key) => !workflowDocuments[key]).map((key) => `workflowDocuments.${key} 缺失`)
}

function describeNovelErrors(result: StoryOpeningResult): string[] {
  const errors = missingDocuments(result)
  if (result.outlineItems.length === 0) errors.push('outlineItems 至少需要 1 条')
  if (result.chapters.length === 0) errors.push('chapters 至少需要 1 条')
  return errors
}

function describeDramaErrors(result: StoryOpeningResult, { context }: PromptInput): string[] {
  const errors = missingDocuments(result)
  if (context.allowManualEpisodeOutlineImport === true) return errors
  if (result.outlineItems.length === 0) errors.push(`outlineItems 至少需要 1 条分集集纲；${OUTLINE_REQUIRED}`)
  if (result.chapters.length === 0) errors.push(`chapters 至少需要 1 条分集草稿；${OUTLINE_REQUIRED}`)
  return errors
}

function novelResultHandler(prompted: Prompted): ResultHandler {
  return {
    ...OPENING,
    ...prompted,
    normalize: readResult,
    validate: (result) => describeNovelErrors(result).length === 0,
    describeValidationErrors: describeNovelErrors,
  }
}

function dramaResultHandler(prompted: Prompted): ResultHandler {
  return {
    ...OPENING,
    ...prompted,
    normalize: (reply) => normalizeShortDramaOpeningResult(readResult(reply)),
    validate: (result) => missingDocuments(result).length === 0,
    validateWithInput: (result, input) => describeDramaErrors(result, input).length === 0,
    describeValidationErrorsWithInput: describeDramaErrors,
  }
}

function readDraft(reply: string): OpeningStageDraft {
  const draft = readOpeningStageDraft(extractJsonObject(reply))
  return { ...draft, draftMarkdown: withoutFence(draft.draftMarkdown) }
}

/** A draft is enough: which stage it is for is known to whoever has asked. */
const STAGE = {
  ...OPENING,
  validate: ({ draftMarkdown }: OpeningStageDraft) => draftMarkdown !== '',
  describeValidationErrors: ({ draftMarkdown }: OpeningStageDraft) => (draftMarkdown ? [] : ['draftMarkdown 缺失']),
}

const novelStageHandler: AiTaskHandler<'story-opening-stage'> = {
  ...STAGE,
  name: 'story-opening-stage',
  buildPrompt: buildNovelStagePrompt,
  normalize: readDraft,
}

const dramaStageHandler: AiTaskHandler<'short-drama-opening-stage'> = {
  ...STAGE,
  name: 'short-drama-opening-stage',
  buildPrompt: buildDramaStagePrompt,
  normalize(reply) {
    const draft = readDraft(reply)
    return {
      ...draft,
      title: draft.title || DRAMA_STAGE_TITLE,
      structuredPatch: draft.structuredPatch ?? {},
      confirmationQuestion: draft.confirmationQuestion || DEFAULT_CONFIRMATION_QUESTION,
    }
  },
}

export const openingHandlers: AiTaskHandler[] = [
  novelResultHandler({ name: 'story-opening', buildPrompt: buildNovelOpeningPrompt }),
  novelStageHandler,
  novelResultHandler({ name: 'story-opening-finalize', buildPrompt: buildNovelFinalizePrompt }),
  dramaResultHandler({ name: 'short-drama-opening', buildPrompt: buildDramaOpeningPrompt }),
  dramaStageHandler,
  dramaResultHandler({ name: 'short-drama-opening-finalize', buildPrompt: buildDramaFinalizePrompt }),
]

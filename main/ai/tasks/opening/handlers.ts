import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { withoutFence } from '@shared/ai/manuscript'
import { textsUnder } from '@shared/ai/reply-checks'
import type { WholeOpeningKind } from '@shared/ai/tasks/opening'
import { readStoryOpeningResult } from '@shared/opening/read-opening'
import {
  DEFAULT_CONFIRMATION_QUESTION,
  type OpeningStageDraft,
  readOpeningStageDraft,
} from '@shared/opening/stage-draft'
import type { StoryOpeningResult } from '@shared/opening/types'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { asText, recordList } from '@shared/values'
import { buildDramaFinalizePrompt, buildDramaOpeningPrompt, buildDramaStagePrompt } from './drama-prompts'
import { normalizeShortDramaOpeningResult } from './drama-result'
import { buildNovelFinalizePrompt, buildNovelOpeningPrompt, buildNovelStagePrompt } from './novel-prompts'

type ResultHandler = AiTaskHandler<WholeOpeningKind>
type Prompted = Pick<ResultHandler, 'name' | 'buildPrompt'>

const OPENING = {
  outputType: 'json',
  texts: textsUnder('draftMarkdown', 'workflowDocuments', 'content', 'description', 'summary', 'conflict'),
  defaultCapabilities: ['settings', 'workflow', 'worldview', 'characters', 'relations', 'outline', 'project-skills'],
} as const

const DRAMA_STAGE_TITLE = '微短剧开书阶段草案'
const NO_CONTENT = '没有任何内容'
const OUTLINE_REQUIRED = '当前前端未允许手动导入集纲，不能跳过生成'

const readResult = (reply: string) => readStoryOpeningResult(extractJsonObject(reply))

const saysNothing = (result: StoryOpeningResult) =>
  !Object.values(result).some((part) => (Array.isArray(part) ? part : Object.values(part).filter(Boolean)).length > 0)

function missingDocuments({ workflowDocuments }: StoryOpeningResult, { context }: PromptInput): string[] {
  const required = ['task_plan', 'novel_setting'] as const
  const held = recordList(context.workflowDocuments).filter(
    ({ content }) => !isPlaceholderWorkflowDocument({ content: asText(content) }),
  )
  return required
    .filter((key) => !workflowDocuments[key] && !held.some((document) => document.key === key))
    .map((key) => `workflowDocuments.${key} 缺失`)
}

/** A project that is continued is asked only for what it lacks. */
const lacks = (list: 'outlineItems' | 'chapters', result: StoryOpeningResult, { context }: PromptInput) =>
  result[list].length + recordList(context[list]).length === 0

function describeNovelErrors(result: StoryOpeningResult, input: PromptInput): string[] {
  const errors = missingDocuments(result, input)
  if (lacks('outlineItems', result, input)) errors.push('outlineItems 至少需要 1 条')
  if (lacks('chapters', result, input)) errors.push('chapters 至少需要 1 条')
  return errors.length === 0 && saysNothing(result) ? [NO_CONTENT] : errors
}

function describeDramaErrors(result: StoryOpeningResult, input: PromptInput): string[] {
  const errors = missingDocuments(result, input)
  if (input.context.allowManualEpisodeOutlineImport === true) return errors
  if (lacks('outlineItems', result, input)) errors.push(`outlineItems 至少需要 1 条分集集纲；${OUTLINE_REQUIRED}`)
  if (lacks('chapters', result, input)) errors.push(`chapters 至少需要 1 条分集草稿；${OUTLINE_REQUIRED}`)
  return errors.length === 0 && saysNothing(result) ? [NO_CONTENT] : errors
}

function novelResultHandler(prompted: Prompted): ResultHandler {
  return {
    ...OPENING,
    ...prompted,
    normalize: readResult,
    validate: () => true,
    validateWithInput: (result, input) => describeNovelErrors(result, input).length === 0,
    describeValidationErrorsWithInput: describeNovelErrors,
  }
}

function dramaResultHandler(prompted: Prompted): ResultHandler {
  return {
    ...OPENING,
    ...prompted,
    normalize: (reply) => normalizeShortDramaOpeningResult(readResult(reply)),
    validate: () => true,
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

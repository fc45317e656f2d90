// The preamble of every prompt: which features of the studio bear on a task.
import { FULL_REVIEW_SKILL_TASKS } from '@shared/ai/task-kinds'
import type { AiTaskContext, PromptPair } from '@shared/ai/types'
import { asList, isOneOf, trimmedText } from '@shared/values'
import { PROMPT_CAPABILITY_DEFINITIONS } from './capability-definitions'
import type { PromptCapabilityId, SkillTask } from './types'

const CONTEXT_HINTS: ReadonlyArray<[PromptCapabilityId, (keyof AiTaskContext)[]]> = [
  ['workflow', ['workflowDocuments', 'requestedDocuments', 'stageId']],
  ['worldview', ['worldviewEntries', 'worldviewTitles']],
  ['characters', ['characters', 'characterNames']],
  ['relations', ['organizations', 'characterRelationships', 'organizationMemberships']],
  ['inspiration', ['inspirationEntries', 'existingInspirationTitles']],
  ['outline', ['outlineItems', 'currentVolumeOutlineItems', 'outlineTitles', 'currentOutlineItem']],
  ['chapters', ['chapterContent', 'chapterTitle', 'relatedChapters']],
]

const SHORT_DRAMA_OUTPUT_TASKS = [
  'short-drama-episode-draft',
  'short-drama-audit',
  'short-drama-repair',
  ...FULL_REVIEW_SKILL_TASKS,
]

/** The empty text and null count too: a page that sends the key has the feature in view. */
export function hasContextHint(context: AiTaskContext, ...keys: (keyof AiTaskContext)[]): boolean {
  return keys.some((key) => {
    const value = context[key]
    return Array.isArray(value) ? value.length > 0 : typeof value === 'string' || typeof value === 'object'
  })
}

/** The defaults of the task's handler, then what the context implies. */
export function resolveCapabilities(
  context: AiTaskContext,
  defaults: readonly PromptCapabilityId[],
): PromptCapabilityId[] {
  const ids = new Set<PromptCapabilityId>(defaults.length ? defaults : ['settings'])
  for (const [id, keys] of CONTEXT_HINTS) if (hasContextHint(context, ...keys)) ids.add(id)
  if (trimmedText(context.writingStyleLabel) || trimmedText(context.writingStylePrompt)) ids.add('writing-style')
  if (asList(context.projectSkills).length) ids.add('project-skills')
  return [...ids]
}

export function buildCapabilityPreamble(ids: readonly PromptCapabilityId[], taskIdentity: string): PromptPair {
  const capabilities = ids.map((id) => PROMPT_CAPABILITY_DEFINITIONS[id])
  return {
    system: [
      '你正在砚舟写作当前已实现的功能范围内工作。',
      `本次任务类型：${taskIdentity}。`,
      '本次任务相关的已实现功能模块：',
      ...capabilities.map(({ label, systemNote }) => `- ${label}：${systemNote}`),
    ].join('\n'),
    user: [
      '当前任务必须遵守以下功能适配规则：',
      ...capabilities.map(({ label, userRule }) => `- ${label}：${userRule}`),
    ].join('\n'),
  }
}

/** The beats of other works must not find their way into the text of a short drama. */
export function shouldDisableBeatPoolKnowledge({ task, context }: SkillTask): boolean {
  if (task === 'chapter-assistant') return trimmedText(context.projectKind) === 'short-drama'
  return isOneOf(task, SHORT_DRAMA_OUTPUT_TASKS)
}

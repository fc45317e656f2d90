/*
 * Turns an extraction task and its context into what one model request needs: the prompt, the
 * token limit, the policy and the handler that later reads the answer. The task name picks the
 * handler. Scene descriptions in automatic mode first fetch a skill text from the backend, and
 * fail without it before a prompt is built.
 */
import { resolveAssetExtractionPolicy } from '@shared/ai/call-policy'
import type { AssetExtractionPolicy } from '@shared/ai/generation'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import type { AiTaskContext, TaskPrompt } from '@shared/ai/types'
import { characterExtractionHandler } from '@shared/extraction/tasks/character-task'
import { propExtractionHandler } from '@shared/extraction/tasks/prop-task'
import { sceneExtractionHandler } from '@shared/extraction/tasks/scene-task'
import { SCENE_GRAPH_AUTO_SKILL_ID } from '@shared/scenes/auto-description'
import { sceneVisualDescriptionHandler } from '@shared/scenes/visual-description-task'
import { buildCapabilityPreamble } from '@shared/skills/capabilities'
import { asRecord, asText, isOneOf, recordList } from '@shared/values'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'

const DEFAULT_OUTPUT_TOKENS = 6000

/**
 * Keyed by the handler's own name, which has to equal the task of a step for the step to be
 * supported.
 */
const HANDLERS = new Map<string, AiTaskHandler>(
  [characterExtractionHandler, sceneExtractionHandler, propExtractionHandler, sceneVisualDescriptionHandler].map(
    (handler) => [handler.name, handler],
  ),
)

/** What a page needs to ask for one step, and to read the answer. */
export interface PreparedExtraction {
  handler: AiTaskHandler
  input: PromptInput
  policy?: AssetExtractionPolicy
  prompt: TaskPrompt
  /**
   * The larger of the handler's limit, or 6000 if it has none, and the policy's minimum. With no
   * handler limit and a minimum of 8000 this is 8000.
   */
  maxTokens: number
}

/**
 * Gives the text of the first matching skill that is not switched off, and throws when the request
 * fails or the text is blank.
 */
async function readSceneGraphSkill(context: WebContext, projectId: string, fence: Fence): Promise<string> {
  const { request, dataOf, queryString } = context
  const path = `/api/vq-web/skills?${queryString({ projectId })}`
  const answer = await request(path, 'GET', undefined, projectId, fence)
  if (!answer.ok) throw new Error(answer.error.message || '读取场景图谱自动描述 Skill 失败')
  const data = dataOf(answer.data)
  // The list may come bare or under "skills". A skill without an "enabled" member counts as
  // enabled; only an explicit false rules it out.
  const skill = recordList(Array.isArray(data) ? data : asRecord(data).skills).find(
    ({ id, skillId, enabled }) =>
      isOneOf(id || skillId, [SCENE_GRAPH_AUTO_SKILL_ID, 'scene-graph-auto']) && enabled !== false,
  )
  // Markdown goes before content. With no matching skill both are missing, and the check below
  // stops the step.
  const text = asText(skill?.markdown) || asText(skill?.content)
  if (!text.trim()) throw new Error('场景图谱自动描述 Skill 未加载，已停止生成')
  return text
}

/** Nothing for a task that is no extraction. */
export async function prepareAssetExtractionPrompt(
  context: WebContext,
  task: string,
  taskContext: AiTaskContext,
  projectId: string,
  fence: Fence,
): Promise<PreparedExtraction | undefined> {
  const handler = HANDLERS.get(task)
  if (!handler) return undefined
  // The flag must be exactly true. Otherwise no skill is requested and its block in the prompt
  // stays empty.
  const needsSkill = handler === sceneVisualDescriptionHandler && taskContext.sceneGraphAutoMode === true
  const input: PromptInput = {
    context: taskContext,
    skills: [],
    capabilityPreamble: buildCapabilityPreamble(handler.defaultCapabilities, task),
    skillsBlock: needsSkill ? await readSceneGraphSkill(context, projectId, fence) : '',
    knowledgeBlock: '',
  }
  const policy = resolveAssetExtractionPolicy(task, taskContext)
  return {
    handler,
    input,
    policy,
    prompt: handler.buildPrompt(input),
    maxTokens: Math.max(handler.resolveMaxTokens?.(input) ?? DEFAULT_OUTPUT_TOKENS, policy?.minimumOutputTokens ?? 0),
  }
}

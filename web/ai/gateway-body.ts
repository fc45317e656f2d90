/*
 * Builds the body that the backend gets for a page's AI request, in one shape for all three modes.
 * The page's own fields come first, and the computed action, mode, model, settings and prompt
 * fields are spread over them, so the computed ones win. The prompt comes from one of three
 * places: a prepared extraction, the page's own prompt or messages, or a text put together here
 * from the task's name and context.
 */
import { resolveProjectKindLabel } from '@shared/projects/options'
import { asRecord, asText, dropUndefined, finiteNumber, type UnknownRecord } from '@shared/values'
import type { PreparedExtraction } from '../asset-extraction/prompt'
import type { WebAiTask } from './task'

export type GatewayMode = 'generate' | 'stream' | 'agent'

const ACTION_PREFIX = 'writing_'
const MAX_ACTION_LENGTH = 80
const EXTRACTION_TIMEOUT_MS = 300_000

/**
 * A fitting action passes unchanged. Any other is cleaned and prefixed: worldview-entry becomes
 * writing_worldview-entry. A name with no ASCII letter, digit, colon or hyphen shrinks to nothing
 * and gives undefined.
 */
function actionOf({ fields, name }: WebAiTask): string | undefined {
  const given = typeof fields.action === 'string' ? fields.action : name
  if (given === undefined || /^writing_[\w:-]{1,80}$/i.test(given)) return given
  const words = given
    .replace(/^writing_/i, '')
    .replace(/[^\w:-]/g, '_')
    .replace(/^_+|_+$/g, '')
  return words ? ACTION_PREFIX + words.slice(0, MAX_ACTION_LENGTH) : undefined
}

const withContext = (order: string, context: UnknownRecord) =>
  `${order}\n\n任务上下文 JSON：\n${JSON.stringify(context)}`

function worldviewEntryPrompt(context: UnknownRecord): string {
  return [
    `为当前${resolveProjectKindLabel(context.projectKind)}项目新增一条不重复的世界观设定。只返回 JSON 对象，不要使用 Markdown。`,
    'type 必须为“地理”“法则”“物种”“势力”“历史”之一。title 要简洁，content 用中文完整描述，长度 80 到 180 字。',
    `项目标题：${asText(context.projectTitle)}`,
    `项目题材：${asText(context.projectGenre)}`,
    `已有世界观标题：${JSON.stringify(context.worldviewTitles ?? [])}`,
    `写作风格要求：${asText(context.writingStylePrompt) || asText(context.writingStyleLabel)}`,
    `返回格式为 ${JSON.stringify({ type: '', title: '', content: '' })}。`,
  ].join('\n\n')
}

/**
 * A text prompt in the context wins over userPrompt, and both win over the built orders. Even an
 * empty one counts, since only the type is tested.
 */
function promptOf({ name, context }: WebAiTask): string {
  const { prompt, userPrompt, ...rest } = context
  if (typeof prompt === 'string') return prompt
  if (typeof userPrompt === 'string') {
    if (name !== 'short-drama-fusion-episode') return userPrompt
    const order =
      '完成融合分集大纲任务。严格遵守用户修改要求，并结合以下项目、分集、原书证据、连续性和素材上下文生成结果。'
    return withContext(`${order}\n\n用户修改要求：${userPrompt || '保持连续性并完成原创融合。'}`, rest)
  }
  if (name === 'worldview-entry') return worldviewEntryPrompt(context)
  const order = `完成写作任务“${name ?? 'generation'}”。遵循任务上下文中的要求，按任务预期格式只返回结果。`
  return withContext(order, context)
}

/**
 * With a prepared extraction its prompt and limits replace the page's. A page with its own prompt
 * gets nothing added, as its fields already carry it.
 */
function promptFieldsOf(task: WebAiTask, prepared?: PreparedExtraction): UnknownRecord {
  if (prepared) {
    const { temperature, topP } = asRecord(task.fields.settings)
    return {
      projectId: task.projectId,
      systemPrompt: prepared.prompt.system,
      prompt: prepared.prompt.user,
      max_tokens: prepared.maxTokens,
      reasoning_effort: prepared.policy?.reasoningEffort,
      disableTools: true,
      timeoutMs: task.fields.timeoutMs ?? EXTRACTION_TIMEOUT_MS,
      temperature: finiteNumber(temperature),
      top_p: finiteNumber(topP),
    }
  }
  if (task.hasOwnPrompt) return {}
  const { systemPrompt } = task.context
  return { prompt: promptOf(task), ...(typeof systemPrompt === 'string' && { systemPrompt }) }
}

/** What the backend gets of a page's request. Of the settings only what concerns the writing leaves the page. */
export function gatewayBody(task: WebAiTask, mode: GatewayMode, prepared?: PreparedExtraction): UnknownRecord {
  const { settings: given, ...fields } = task.fields
  // The model in the settings counts only under manual selection, and only when the fields name
  // none.
  const { temperature, topP, modelSelectionMode, model } = asRecord(given)
  const settings = dropUndefined({ temperature, topP, modelSelectionMode })
  return dropUndefined({
    ...fields,
    action: actionOf(task),
    mode,
    model: asText(fields.model) || (modelSelectionMode === 'manual' && asText(model)) || undefined,
    settings: Object.keys(settings).length ? settings : undefined,
    ...promptFieldsOf(task, prepared),
  })
}

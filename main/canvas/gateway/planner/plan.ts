import { findWholeRecord } from '@shared/ai/extract-json'
import { asList, asText, errorMessage, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import { readCanvasMediaContext } from '../canvas-origin'
import type { GatewayExchange } from '../exchange'
import { resolveManagedCodexSelectedCloudSkill } from './cloud-skills'
import { loadManagedCodexImages } from './images'
import {
  MANAGED_CODEX_OUTPUT_REPAIR_INSTRUCTIONS,
  MANAGED_CODEX_PLAN_OUTPUT_SCHEMA,
  MANAGED_CODEX_STRICT_SCHEMA_INSTRUCTIONS,
} from './instructions'
import { parseManagedCodexPlanRequest } from './plan-request'

const ARGUMENTS_NOT_JSON = 'MANAGED_CODEX_OUTPUT_ACTION_ARGS_INVALID_JSON'

const readJson = (text: string) => parseJson(text) ?? findWholeRecord(text)?.data

function argumentsOf({ args, argsJson }: UnknownRecord): UnknownRecord {
  if (isRecord(args)) return args
  const parsed = readJson(asText(argsJson, '{}'))
  if (parsed === undefined) throw new Error(ARGUMENTS_NOT_JSON)
  if (!isRecord(parsed)) throw new Error('MANAGED_CODEX_OUTPUT_ACTION_ARGS_INVALID')
  return parsed
}

function normalizeAction(action: unknown) {
  if (!isRecord(action)) throw new Error('MANAGED_CODEX_OUTPUT_ACTION_INVALID')
  const as = trimmedText(action.as)
  return { type: trimmedText(action.type), args: argumentsOf(action), ...(as && { as }) }
}

/** The plan as the canvas reads it, as JSON. */
function normalizeManagedCodexPlanOutput(text: string): string {
  const plan = readJson(text)
  if (plan === undefined) throw new Error('MANAGED_CODEX_OUTPUT_INVALID_JSON')
  if (!isRecord(plan)) throw new Error('MANAGED_CODEX_OUTPUT_INVALID')
  return JSON.stringify({
    status: trimmedText(plan.status),
    reply: trimmedText(plan.reply),
    requiresConfirmation: plan.requiresConfirmation === true,
    question: trimmedText(plan.question),
    options: asList(plan.options),
    actions: asList(plan.actions).map(normalizeAction),
  })
}

const INPUT_FAULTS = [
  'REQUEST',
  'PROMPT',
  'SYSTEM_PROMPT',
  'SKILL_ID',
  'MODEL_ID',
  'IMAGE_SOURCE',
  'TOO_MANY_IMAGES',
  'PROJECT',
  'IMAGE_NOT_MANAGED',
  'LOCAL_SOURCE_TOKEN',
  'IMAGE_MIME',
  'IMAGE_SIGNATURE',
  'IMAGE_TOO_LARGE',
  'IMAGES_TOO_LARGE',
]

/** The first pattern that fits the failure tells what to answer. */
const FAILURES: readonly (readonly [failure: RegExp, status: number, code: string, message: string])[] = [
  [
    /MANAGED_CODEX_SKILL_(?:NOT_AVAILABLE|CONTENT_UNAVAILABLE)/,
    409,
    'CANVAS_MANAGED_CODEX_SKILL_UNAVAILABLE',
    '所选云端技能未开启或已不可用，请刷新后重新选择。',
  ],
  [
    new RegExp(`MANAGED_CODEX_(?:${INPUT_FAULTS.join('|')})`),
    400,
    'CANVAS_MANAGED_CODEX_INPUT_REJECTED',
    '引用图片或规划参数未通过安全校验。',
  ],
  [
    /没有可用于 Codex|没有可用的 Codex|暂不支持受控 Codex/,
    503,
    'CANVAS_MANAGED_CODEX_UNAVAILABLE',
    '当前云端账号没有可用的 Codex 视觉模型。',
  ],
  [/^/, 502, 'CANVAS_MANAGED_CODEX_FAILED', '砚舟画布 Agent 视觉规划失败，请稍后重试。'],
]

interface PlannerSkill {
  id: string
  name: string
  version: string
  instructions: string
}

/** The canvas's own skills have a prefix; all others are the cloud's. */
async function selectSkill(
  { gateway, projectId }: GatewayExchange,
  skillId: string,
  prompt: string,
): Promise<PlannerSkill | undefined> {
  const { cloudSkills, resolveNativeCanvasSkill } = gateway.options
  if (!/^(?:builtin|local):/.test(skillId)) {
    return resolveManagedCodexSelectedCloudSkill(projectId, skillId, cloudSkills)
  }
  const skill = await resolveNativeCanvasSkill(skillId, prompt)
  if (!isRecord(skill)) throw new Error('MANAGED_CODEX_SKILL_NOT_AVAILABLE')
  const { id, name, version, instructions } = skill
  return {
    id: asText(id) || skillId,
    name: asText(name),
    version: asText(version),
    instructions: asText(instructions),
  }
}

async function plan(exchange: GatewayExchange): Promise<void> {
  const { gateway, projectId, body, response, hungUp: signal } = exchange
  const { visionModels, runManagedCodexTask } = gateway.options
  const request = parseManagedCodexPlanRequest(await body.json())
  if (!projectId) throw new Error('MANAGED_CODEX_PROJECT_REQUIRED')
  const skill = await selectSkill(exchange, request.skillId, request.prompt)
  const images = await loadManagedCodexImages(request.imageUrls, readCanvasMediaContext(exchange), gateway.options)
  const { modelKey, label } = await visionModels.resolveManagedCodexVisionModel(request.modelId)
  const instructions = [request.systemPrompt, skill?.instructions, MANAGED_CODEX_STRICT_SCHEMA_INSTRUCTIONS]

  async function ask(...more: string[]): Promise<string> {
    const { finalText } = await runManagedCodexTask({
      modelKey,
      systemPrompt: [...instructions, ...more].filter(Boolean).join('\n\n'),
      userPrompt: request.prompt,
      images,
      outputSchema: MANAGED_CODEX_PLAN_OUTPUT_SCHEMA,
      signal,
      handlers: { onAgentStatus() {}, onTextDelta() {} },
    })
    return normalizeManagedCodexPlanOutput(finalText)
  }
  const text = await ask().catch((error) => {
    if (errorMessage(error) !== ARGUMENTS_NOT_JSON) throw error
    return ask(MANAGED_CODEX_OUTPUT_REPAIR_INSTRUCTIONS)
  })
  const selectedSkill = skill ? { id: skill.id, name: skill.name, version: skill.version } : null
  writeJson(response, 200, { success: true, text, modelLabel: label, selectedSkill })
}

/** One plan for the canvas, made by an agent that looks at its pictures. */
export async function handlePlan(exchange: GatewayExchange): Promise<void> {
  try {
    await plan(exchange)
  } catch (error) {
    const [, status, fallbackCode, message] = FAILURES.find(([failure]) => failure.test(errorMessage(error)))!
    const fallbackMessage = '砚舟画布 Agent 视觉规划失败。'
    answerFailure(exchange, 'managed codex plan', error, { fallbackCode, fallbackMessage, message, status })
  }
}

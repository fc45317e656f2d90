import { MANAGED_CODEX_MODEL_ROUTES, MANAGED_CODEX_RESPONSES_MODEL_ID } from '@main/ai/model/visual-lines'
import { asList, asText, isRecord, trimmedText } from '@shared/values'

const MAX_PROMPT_CHARS = 100_000
const MAX_SYSTEM_PROMPT_CHARS = 200_000
const MAX_SKILL_ID_CHARS = 160
const SKILL_ID = /^(?:(?:cloud|builtin|local):)?[a-z\d][\w.-]*$/i
export const MAX_PLAN_IMAGES = 10

interface PlanRequest {
  prompt: string
  systemPrompt: string
  /** Empty without a skill. */
  skillId: string
  modelId: string
  imageUrls: string[]
}

/** Fails with the code of the first rule that the request breaks. */
export function parseManagedCodexPlanRequest(value: unknown): PlanRequest {
  function check(holds: boolean, code: string): void {
    if (!holds) throw new Error(`MANAGED_CODEX_${code}`)
  }
  if (!isRecord(value)) throw new Error('MANAGED_CODEX_REQUEST_INVALID')
  const prompt = trimmedText(value.prompt)
  const systemPrompt = trimmedText(value.systemPrompt)
  const skillId = trimmedText(value.skillId)
  const modelId = asText(value.modelId, MANAGED_CODEX_RESPONSES_MODEL_ID).trim()
  const imageUrls = asList(value.imageUrls).map((url) => trimmedText(url))
  check(prompt !== '' && prompt.length <= MAX_PROMPT_CHARS, 'PROMPT_INVALID')
  check(systemPrompt !== '' && systemPrompt.length <= MAX_SYSTEM_PROMPT_CHARS, 'SYSTEM_PROMPT_INVALID')
  check(!skillId || (skillId.length <= MAX_SKILL_ID_CHARS && SKILL_ID.test(skillId)), 'SKILL_ID_INVALID')
  check(
    MANAGED_CODEX_MODEL_ROUTES.some(({ id }) => id === modelId),
    'MODEL_ID_INVALID',
  )
  check(imageUrls.every(Boolean), 'IMAGE_SOURCE_INVALID')
  check(imageUrls.length <= MAX_PLAN_IMAGES, 'TOO_MANY_IMAGES')
  return { prompt, systemPrompt, skillId, modelId, imageUrls }
}

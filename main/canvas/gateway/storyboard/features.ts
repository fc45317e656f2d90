/*
 * Runs the step named in the path and answers with its result. The handler takes the step's name
 * from whichever route matches, makes sure that the body names the open project, and leaves the
 * work to the step. Errors carry their kind in their text, from which failureOptions picks a code
 * and, for two kinds, a status.
 */
import { asRecord, errorMessage, trimmedText } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { MANAGED_PROMPT_ASSISTANT_ROUTE, MANAGED_STORYBOARD_ROUTE } from '../paths'
import { PROMPT_ASSISTANT_STEPS, STORYBOARD_STEPS } from './steps'

/**
 * These are beginnings, found anywhere in the text: TIDEWREN_STORY covers both
 * TIDEWREN_STORY_REQUIRED and TIDEWREN_STORYBOARD_SCENE_COUNT_INVALID.
 */
const INPUT_FAULT =
  /TIDEWREN_(?:PROJECT_ID|PROJECT_SCOPE|FEATURE_LIST|STORY|PROMPT|IMAGE_URL|CHARACTER_|DESCRIPTION_PROMPT|WRITING_RESPONSE|LIBRARY_PERSIST)/

function failureOptions(text: string) {
  // Tested first, so a text that holds both a lost login and an input code answers 401.
  if (text.includes('CANVAS_LOGIN_REQUIRED')) {
    const fallbackMessage = 'TANSY 云端登录已失效，请重新登录。'
    return { fallbackCode: 'CANVAS_LOGIN_REQUIRED', fallbackMessage, status: 401 }
  }
  if (INPUT_FAULT.test(text)) {
    const fallbackMessage = 'Storyboard 或提示词助手输入未通过安全校验。'
    return { fallbackCode: 'CANVAS_TIDEWREN_FEATURE_INPUT_INVALID', fallbackMessage, status: 400 }
  }
  const fallbackMessage = 'TIDEWREN Storyboard/提示词助手云端请求失败。'
  return { fallbackCode: 'CANVAS_TIDEWREN_FEATURE_FAILED', fallbackMessage }
}

/** Storyboard steps and the prompt assistant. */
export async function handleManagedTidewrenFeature(exchange: GatewayExchange): Promise<void> {
  const { projectId, url, body, response } = exchange
  // The route that doesn't match leaves an empty name, which is in neither map. That keeps the two
  // "optimize" steps apart: one rewrites a story, the other a prompt.
  const [, storyboardStep = ''] = MANAGED_STORYBOARD_ROUTE.exec(url.pathname) ?? []
  const [, assistantStep = ''] = MANAGED_PROMPT_ASSISTANT_ROUTE.exec(url.pathname) ?? []
  try {
    const step = STORYBOARD_STEPS.get(storyboardStep) ?? PROMPT_ASSISTANT_STEPS.get(assistantStep)
    if (!step) throw new Error('TIDEWREN_FEATURE_LIST_UNKNOWN_STEP')
    const input = asRecord(await body.json())
    const requestedProject = trimmedText(input.projectId)
    if (!requestedProject) throw new Error('TIDEWREN_PROJECT_ID_REQUIRED')
    if (requestedProject !== projectId) throw new Error('TIDEWREN_PROJECT_SCOPE_MISMATCH')
    // The step is awaited before anything is written, so its failure can still be answered below.
    writeJson(response, 200, { success: true, result: await step(exchange, input) })
  } catch (error) {
    answerFailure(exchange, `managed TIDEWREN ${url.pathname}`, error, failureOptions(errorMessage(error)))
  }
}

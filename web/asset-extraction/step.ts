/*
 * Carries out one extraction step: it prepares the prompt, asks the model through the backend and
 * brings the reply into the handler's form. Failed requests are first repeated quickly up to a
 * limit, and beyond that through the line pause. A reply that cannot be used leads to one repair
 * request that quotes it; a refusal ends the step. What is returned has passed validation, unless
 * the handler does without it.
 */
import { normalizeAssetExtractionResult } from '@shared/ai/extraction-result'
import type { AiGenerationResult, ReasoningEffort } from '@shared/ai/generation'
import type { LinePause } from '@shared/ai/line-pause'
import { isRefusal } from '@shared/ai/refusal'
import { buildRepairPrompt } from '@shared/ai/repair-prompt'
import { assertNotRefused, describeResultErrors, isValidResult, withoutRefusals } from '@shared/ai/reply-checks'
import { replyInForm } from '@shared/ai/reply-form'
import type { AiSettingsInput, PromptPair } from '@shared/ai/types'
import { delay } from '@shared/async/waits'
import { extractionRetryDelay, isRetryableExtractionError, MAX_EXTRACTION_RETRIES } from '@shared/extraction/retry'
import type { AssetExtractionResult, AssetExtractionStep } from '@shared/extraction/run/types'
import { asRecord, asText, errorMessage, finiteNumber } from '@shared/values'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'
import { type PreparedExtraction, prepareAssetExtractionPrompt } from './prompt'

/**
 * Five minutes, sent to the backend in the request body; no timer is set here.
 */
const REQUEST_TIMEOUT_MS = 300_000

const JSON_HEADERS = { 'content-type': 'application/json', accept: 'application/json' }

/** Whatever form the backend's answer has. */
function generationOf(answer: unknown): AiGenerationResult {
  const { text, finishReason, rawFinishReason } = asRecord(answer)
  return {
    text: asText(text) || asText(answer),
    finishReason: asText(finishReason) || undefined,
    rawFinishReason: asText(rawFinishReason) || undefined,
  }
}

/**
 * Brings the reply into the prompt's form before the handler reads it. The refusal check gets the
 * text as the model wrote it, since reshaping might hide a refusal.
 */
export function normalizeWebAssetExtraction(prepared: PreparedExtraction, answer: unknown): object {
  const { handler, input, prompt } = prepared
  const generation = generationOf(answer)
  const text = replyInForm(generation.text, prompt.form)
  return withoutRefusals(
    handler,
    normalizeAssetExtractionResult(handler, { ...generation, text }, input),
    generation.text,
  )
}

interface StepRun {
  step: AssetExtractionStep
  projectId: string
  settings: AiSettingsInput
  fence: Fence
  signal: AbortSignal
  onRetry(attempt: number): void
  line: LinePause
}

/** One step as one request to the model, and a second one when the first answer cannot be used. */
export async function runExtractionStep(context: WebContext, run: StepRun): Promise<AssetExtractionResult> {
  const { rawRequest, readRawJson, dataOf, isFenceValid } = context
  const { step, projectId, settings, fence, signal, onRetry, line } = run
  const prepared = await prepareAssetExtractionPrompt(context, step.task, step.context, projectId, fence)
  if (!prepared) throw new Error(`网页版不支持此提取任务：${step.task}`)
  const { handler, policy, prompt, maxTokens } = prepared
  const isOver = () => signal.aborted || !isFenceValid(fence)
  // Shared by the first request and the repair: retries spent on the first are not given back for
  // the second.
  let retries = 0

  // One request without repeats. The model is named only in manual mode; otherwise the member is
  // left out of the body.
  async function ask({ system, user }: PromptPair, effort?: ReasoningEffort): Promise<unknown> {
    const body = {
      action: `writing_${step.task}`,
      mode: 'generate',
      projectId,
      ...(settings.modelSelectionMode === 'manual' && { model: settings.model }),
      temperature: finiteNumber(settings.temperature),
      top_p: finiteNumber(settings.topP),
      max_tokens: maxTokens,
      timeoutMs: REQUEST_TIMEOUT_MS,
      reasoning_effort: effort,
      disableTools: true,
      systemPrompt: system,
      prompt: user,
    }
    const options = { method: 'POST', body: JSON.stringify(body), projectId, headers: JSON_HEADERS, signal }
    const response = await rawRequest('/api/vq-web/ai/generate', options, fence)
    try {
      return dataOf(await readRawJson(response, fence))
    } catch (cause) {
      // The headers may say when to come back.
      throw Object.assign(new Error(errorMessage(cause), { cause }), { headers: response.headers })
    }
  }

  // Repeats a failed request after a delay, and gives up when the step is over, the retries are
  // spent or the error is not of a kind that may pass.
  async function askWithRetries(request: PromptPair, effort?: ReasoningEffort): Promise<AiGenerationResult> {
    for (;;) {
      signal.throwIfAborted()
      try {
        return generationOf(await ask(request, effort))
      } catch (error) {
        if (isOver() || retries >= MAX_EXTRACTION_RETRIES || !isRetryableExtractionError(error)) throw error
        // Counted before it is told, so the first retry is reported as 1.
        onRetry(++retries)
        // The delay gets the error too, with the response headers that were attached to it, and
        // the signal, so that a pause need not wait it out.
        await delay(extractionRetryDelay(retries, error), signal)
      }
    }
  }

  // Wraps the quick retries. A later round starts with the count already reached, so with none
  // left a failure goes straight back to the line.
  const askPatiently = (...request: Parameters<typeof askWithRetries>) =>
    line.repeat(() => askWithRetries(...request), { isStopped: isOver })

  const reply = await askPatiently(prompt, policy?.reasoningEffort)
  let result: object | undefined
  try {
    result = normalizeWebAssetExtraction(prepared, reply)
  } catch (error) {
    // A refusal would only be repeated, and a reply cut off at the token limit would not get
    // shorter by a repair. Any other error leaves the result undefined and leads on to the repair.
    if (isRefusal(error) || reply.finishReason === 'length') throw error
  }
  // Only an explicit false switches validation off; then any reply that could be normalized is
  // taken.
  const acceptsInvalid = handler.repairOnValidationFailure === false
  if (result && (acceptsInvalid || isValidResult(prepared, result))) return result
  // A refusal can also be normalized into a record that merely looks invalid. This stops it before
  // a second request is spent on it.
  assertNotRefused(reply.text)

  // Undefined when the reply could not be read at all; the repair then has only the text to go by.
  const errors = result && describeResultErrors(prepared, result)
  const repair = buildRepairPrompt(prompt.system, prompt.user, reply.text, errors)
  const repaired = await askPatiently(repair, policy?.repairReasoningEffort ?? 'low')
  // Errors are not caught this time, so a second unreadable reply ends the step.
  result = normalizeWebAssetExtraction(prepared, repaired)
  if (!acceptsInvalid && !isValidResult(prepared, result)) throw new Error('AI 提取结果未通过校验')
  return result
}

import type { ModelPort } from '@main/ports/model'
import { needsSalvage } from '@shared/ai/extract-json'
import { normalizeAssetExtractionResult } from '@shared/ai/extraction-result'
import { unusableAnswer, withFate } from '@shared/ai/fate'
import type { AiGenerationResult, StreamHandlers } from '@shared/ai/generation'
import { FilteredReplyError } from '@shared/ai/reasoning-only'
import { isRefusal, refusedBy } from '@shared/ai/refusal'
import { buildRepairPrompt } from '@shared/ai/repair-prompt'
import { assertNotRefused, describeResultErrors, isValidResult, withoutRefusals } from '@shared/ai/reply-checks'
import { replyInForm } from '@shared/ai/reply-form'
import { ASSET_EXTRACTION_TASKS } from '@shared/ai/task-kinds'
import { findMarkedText } from '@shared/ai/text-marks'
import type { CutMark } from '@shared/ai/types'
import { isOneOf } from '@shared/values'
import { createTaskGenerator } from './generate'
import type { PreparedTask, TaskRun } from './task-run'

const MISSING_PACKET = {
  semantic: 'AI 没有返回可解析的语义证据；该专项已停止，本地不会为展示结构重跑模型，其他专项和已完成结果不受影响。',
  episode: 'AI 返回内容无法编译为本地逐集审阅结果；该任务已停止，不会因为展示字段反复重跑模型。',
}

const MAX_NAMED_ERRORS = 3

type Reading = { result: object; isValid: boolean } | { result?: undefined; isValid?: undefined; error: unknown }

export function normalizeReply(prepared: PreparedTask, text: string): object & CutMark {
  const { handler, input, prompt } = prepared
  // Its reader may take the apology for a greeting, and the rest for the text.
  if (handler.texts && handler.outputType === 'text' && !findMarkedText(text)) assertNotRefused(text)
  const result = handler.normalize(replyInForm(text, prompt.form), input)
  return withoutRefusals(handler, handler.finalizeWithInput?.(result, input) ?? result, text)
}

/** Throws only for a reply that no repair pass could save. */
function readReply(run: TaskRun, prepared: PreparedTask, generation: AiGenerationResult): Reading {
  const { handler, input } = prepared
  const isExtraction = isOneOf(handler.name, ASSET_EXTRACTION_TASKS)
  const packet = handler.resolveLocalReviewPacket?.(input)
  const readExtraction = () => {
    const text = replyInForm(generation.text, prepared.prompt.form)
    return normalizeAssetExtractionResult(handler, { ...generation, text }, input)
  }
  let result: object & CutMark
  try {
    result = isExtraction
      ? withoutRefusals(handler, readExtraction(), generation.text)
      : normalizeReply(prepared, generation.text)
  } catch (error) {
    if (isRefusal(error) || (isExtraction && generation.finishReason === 'length')) throw error
    assertNotRefused(generation.text)
    if (packet) throw withFate('unusable', new Error(MISSING_PACKET[packet.kind], { cause: error }))
    return { error }
  }
  run.lastResult = result
  const isValid = isValidResult(prepared, result)
  if (!isValid && result.refusal) throw refusedBy(result.refusal)
  if (!isValid) assertNotRefused(generation.text)
  if (packet && !packet.isPresent(result)) throw withFate('unusable', new Error(MISSING_PACKET[packet.kind]))
  return { result, isValid }
}

/** A model that came to its end has lost some of its text to a slip that can't be mended. One that was cut has not. */
function hasLostText({ handler }: PreparedTask, { finishReason, text }: AiGenerationResult): boolean {
  if (handler.outputType !== 'json' || isOneOf(handler.name, ASSET_EXTRACTION_TASKS)) return false
  return finishReason === 'stop' && needsSalvage(text)
}

const sizeOf = (result: object) => JSON.stringify(result).length

/** One reply, read and judged by the handler, and repaired at most once. */
export async function runHandlerTask(
  model: ModelPort,
  run: TaskRun,
  prepared: PreparedTask,
  stream?: StreamHandlers,
): Promise<object> {
  const { handler, prompt } = prepared
  const generator = createTaskGenerator(model, run, prepared)
  const acceptsInvalid = handler.repairOnValidationFailure === false

  let reply = await generator.generate(stream)
  let first = readReply(run, prepared, reply)
  if (reply.finishReason === 'length' && !acceptsInvalid) {
    const finished = await generator.finish(reply)
    const whole = finished === reply ? first : readReply(run, prepared, finished)
    if (whole.isValid || !first.isValid) {
      reply = finished
      first = whole
    } else {
      run.replyText = reply.text
      run.details.finishReason = reply.finishReason
    }
  }
  const salvaged = !acceptsInvalid && first.isValid && hasLostText(prepared, reply) ? first.result : undefined
  if (first.result && !salvaged && (first.isValid || acceptsInvalid)) return first.result

  // It would break the repair off as well.
  if (reply.finishReason === 'content-filter') throw new FilteredReplyError()

  const errors = first.result && describeResultErrors(prepared, first.result)
  // What every task is told first would fill the excerpt, and the work itself would have to be made up.
  const order = prompt.user.replace(prepared.input.capabilityPreamble.user, '').trim()
  run.repairTriggered = true
  try {
    const repairedReply = await generator.repair(buildRepairPrompt(prompt.system, order, reply.text, errors))
    // What the repair has made up for the missing end is not the whole answer.
    if (reply.finishReason === 'length') run.details.finishReason = 'length'
    const second = readReply(run, prepared, repairedReply)
    if (!second.result) throw second.error
    // Asked for twenty again, a model may hand in eight.
    const isPoorer = salvaged && sizeOf(second.result) < sizeOf(salvaged)
    if ((second.isValid || acceptsInvalid) && !isPoorer) return second.result
    throw unusableAnswer(describeResultErrors(prepared, second.result).slice(0, MAX_NAMED_ERRORS).join('；'))
  } catch (error) {
    if (!salvaged || run.signal?.aborted) throw error
    run.replyText = reply.text
    return salvaged
  }
}

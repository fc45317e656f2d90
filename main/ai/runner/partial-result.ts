import { extractJsonObject } from '@shared/ai/extract-json'
import { withoutRefusals } from '@shared/ai/reply-checks'
import { ADAPTATION_TASK_NAMES } from '@shared/ai/task-kinds'
import type { AiTaskResult } from '@shared/ai/types'
import { asList, asRecord, isOneOf } from '@shared/values'
import type { PreparedTask } from './task-run'

const ADAPTATION_LISTS = ['candidates', 'stages', 'cards', 'characters', 'relationships']

function salvage({ handler, input }: PreparedTask, replyText: string): object | undefined {
  try {
    return withoutRefusals(handler, handler.normalize(JSON.stringify(extractJsonObject(replyText)), input), replyText)
  } catch {
    return undefined
  }
}

/** What a failed adaptation task still found, so that a long analysis need not start from nothing. */
export function recoverAdaptationPartialResult(
  prepared: PreparedTask,
  replyText: string,
  lastResult?: object,
): AiTaskResult | undefined {
  if (!isOneOf(prepared.handler.name, ADAPTATION_TASK_NAMES)) return undefined
  const partial = [salvage(prepared, replyText), lastResult]
    .map(asRecord)
    .find((result) => ADAPTATION_LISTS.some((list) => asList(result[list]).length > 0))
  return partial && { ...partial, __partial: true }
}

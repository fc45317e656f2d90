import { findWholeRecord } from '@shared/ai/extract-json'
import { asList, asText, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'

export const ARGUMENTS_NOT_JSON = 'MANAGED_CODEX_OUTPUT_ACTION_ARGS_INVALID_JSON'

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
export function normalizeManagedCodexPlanOutput(text: string): string {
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

import type { AiTaskHandler, PromptInput } from './handler'

interface Judged {
  handler: AiTaskHandler
  input: PromptInput
}

/** An extraction that was cut short is worth keeping, whatever the handler's checks say of it. */
export function isValidResult({ handler, input }: Judged, result: object): boolean {
  if (handler.isPartialExtraction?.(result)) return true
  return handler.validate(result) && handler.validateWithInput?.(result, input) !== false
}

/** What the repair pass is told. */
export function describeResultErrors({ handler, input }: Judged, result: object): string[] {
  return handler.describeValidationErrorsWithInput?.(result, input) ?? handler.describeValidationErrors?.(result) ?? []
}

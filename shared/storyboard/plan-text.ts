import { asText, trimmedText } from '@shared/values'

/** A text from a model's plan: control characters other than tabs and line breaks become blanks. */
export function cleanPlanText(value: unknown, max: number): string {
  return trimmedText(asText(value).replace(/(?![\t\n\r\x80-\x9f])\p{Cc}/gu, ' '), max)
}

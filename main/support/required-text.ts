import { trimmedText } from '@shared/values'

/** What a request must name. Without it the request fails with `complaint`. */
export function requiredText(value: unknown, complaint: string): string {
  const text = trimmedText(value)
  if (!text) throw new Error(complaint)
  return text
}

import { findWholeRecord } from '@shared/ai/extract-json'
import type { StructuredSchema } from '@shared/ai/generation'
import { scanJsonMarks } from '@shared/ai/json-scan'

/** The fenced blocks of a text, then its outermost brace spans. */
export function collectJsonObjectCandidates(text: string): string[] {
  const candidates = [...text.matchAll(/```(?:json)?([\s\S]*?)```/gi)].map(([, inside = '']) => inside.trim())
  let depth = 0
  let start = 0
  scanJsonMarks(text, (mark, index) => {
    if (mark === '{') {
      if (depth === 0) start = index
      depth += 1
    } else if (mark === '}' && depth > 0) {
      depth -= 1
      if (depth === 0) candidates.push(text.slice(start, index + 1))
    }
  })
  return [...new Set(candidates.filter(Boolean))]
}

/** The compact JSON of what the schema makes of a text, if it passes. */
export function toValidatedJson(text: string, schema: StructuredSchema): string | undefined {
  const result = schema.safeParse(findWholeRecord(text)?.data)
  return result.success ? JSON.stringify(result.data) : undefined
}

/** Some lines write the finished answer into their reasoning and then say nothing. */
export function recoverSchemaValidatedReasoningOutput(
  reasoning: string,
  schema?: StructuredSchema,
): string | undefined {
  if (!schema) return undefined
  for (const candidate of collectJsonObjectCandidates(reasoning)) {
    const json = toValidatedJson(candidate, schema)
    if (json) return json
  }
  return undefined
}

/** Where a server's own template opens the thinking, only the closing tag reaches the text, behind the thoughts. */
export function withoutUnopenedThoughts(text: string): string {
  const closing = /^<\/think>[ \t]*$/m.exec(text)
  if (!closing || text.slice(0, closing.index).includes('<think>')) return text
  return text.slice(closing.index + closing[0].length).trimStart()
}

import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { asRecord, asText, type UnknownRecord } from '@shared/values'

type Handler = AiTaskHandler<AiTaskKind, UnknownRecord>

/** Accepts any JSON object with a `title`. */
export function aJsonHandler(name: AiTaskKind, more: Partial<Handler> = {}): Handler {
  return {
    name,
    outputType: 'json',
    defaultCapabilities: [],
    buildPrompt: () => ({ system: '任务规则', user: '任务输入' }),
    normalize: (text) => asRecord(extractJsonObject(text)),
    validate: (result) => Boolean(result.title),
    ...more,
  }
}

export function aTextHandler(name: AiTaskKind, more: Partial<Handler> = {}): Handler {
  return aJsonHandler(name, {
    outputType: 'text',
    repairOnValidationFailure: false,
    normalize: (text) => ({ content: text.trim() }),
    texts: ({ content }) => [asText(content)],
    validate: (result) => Boolean(result.content),
    ...more,
  })
}

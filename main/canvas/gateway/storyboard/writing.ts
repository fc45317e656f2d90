import { withoutUnopenedThoughts } from '@main/ai/model/reasoning-recovery'
import type { CloudModelEntry } from '@shared/cloud/types'
import { asList, asRecord, isRecord, parseJson, trimmedList, trimmedText } from '@shared/values'
import { requestWritingLine } from '../chat/writing-line'
import type { GatewayExchange } from '../exchange'

const MAX_OUTPUT_TOKENS = 8192
const MAX_DEPTH = 8

/** The text of a writing line's answer, in whichever form the line gives it. */
export function extractWritingText(value: unknown, levelsLeft = MAX_DEPTH): string {
  if (levelsLeft < 0) return ''
  const textOf = (inner: unknown) => extractWritingText(inner, levelsLeft - 1)
  if (Array.isArray(value)) return trimmedList(asList(value).map(textOf)).join('\n')
  if (!isRecord(value)) return trimmedText(value)
  const { output_text, text, message, content, choices, output, response, data } = value
  const [own] = trimmedList([output_text, text])
  if (own) return own
  if (isRecord(message)) return textOf(message)
  if (content !== undefined && content !== null) return textOf(content)
  return trimmedList([choices, output, response, data].map(textOf))[0] ?? ''
}

interface WrittenText {
  text: string
  /** It ended at the limit of the output. */
  isCut: boolean
}

/** In the words of either protocol. */
function endedAtLimit(answer: unknown): boolean {
  const { choices, status } = asRecord(answer)
  return status === 'incomplete' || asList(choices).some((choice) => asRecord(choice).finish_reason === 'length')
}

/** Asks a writing model once, with the images beside the prompt. */
export async function requestManagedTidewrenWriting(
  exchange: GatewayExchange,
  model: CloudModelEntry,
  prompt: string,
  imageDataUrls: readonly string[] = [],
): Promise<WrittenText> {
  const images = imageDataUrls.map((url) => ({ type: 'image_url', image_url: { url, detail: 'auto' } }))
  const answer = await requestWritingLine(exchange, model, {
    messages: [{ role: 'user', content: [{ type: 'text', text: prompt }, ...images] }],
    max_tokens: MAX_OUTPUT_TOKENS,
  })
  const body = await answer.text()
  if (answer.status === 401) throw new Error('CANVAS_LOGIN_REQUIRED')
  const given = parseJson(body) ?? body
  const text = withoutUnopenedThoughts(extractWritingText(given))
  if (!answer.ok) throw new Error(`CANVAS_TIDEWREN_WRITING_FAILED: ${text || `写作请求失败 (${answer.status})`}`)
  if (!text) throw new Error('CANVAS_TIDEWREN_WRITING_RESPONSE_INVALID')
  return { text, isCut: endedAtLimit(given) }
}

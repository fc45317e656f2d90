// An image edit in the Responses protocol, through its image tool.
import { asRecord, parseJson, recordList, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import { firstText } from '../answer'
import { type CloudImageRequestBody, DEFAULT_IMAGE_FORMAT, DEFAULT_IMAGE_QUALITY, DEFAULT_IMAGE_SIZE } from '../types'
import type { RuntimeImageTarget } from './targets'

const IMAGE_CALL = 'image_generation_call'
const INSTRUCTIONS =
  '你是图片生成助手。必须调用图片生成工具，严格依照用户的描述和所附参考图生成一张图片；不要改写要求，不要追问，不要只用文字作答。'

function imagePrompt({ prompt, negativePrompt, purePrompt }: CloudImageRequestBody): string {
  const unwanted = purePrompt ? '' : trimmedText(negativePrompt)
  return trimmedText(prompt) + (unwanted && `\n\n画面中不要出现：${unwanted}`)
}

export function buildResponsesGeneratePayload(
  target: RuntimeImageTarget,
  request: CloudImageRequestBody,
  stream = false,
) {
  const images = trimmedList(request.imageDataUrls).map((image_url) => ({ type: 'input_image', image_url }))
  const tool = {
    type: 'image_generation',
    model: target.model,
    size: request.size || DEFAULT_IMAGE_SIZE,
    quality: request.quality || DEFAULT_IMAGE_QUALITY,
    output_format: request.outputFormat || DEFAULT_IMAGE_FORMAT,
    moderation: 'low',
    partial_images: 0,
    input_fidelity: request.inputFidelity || undefined,
    seed: request.seed || undefined,
    action: images.length ? 'edit' : undefined,
  }
  return {
    model: target.textModel || 'gpt-5.5',
    input: [{ role: 'user', content: [{ type: 'input_text', text: imagePrompt(request) }, ...images] }],
    tools: [tool],
    tool_choice: { type: 'image_generation' },
    reasoning: { effort: 'xhigh' },
    store: false,
    stream,
    instructions: INSTRUCTIONS,
  }
}

const isImageCall = ({ type, result }: UnknownRecord) => type === IMAGE_CALL && trimmedText(result) !== ''

/** The response that a whole event stream amounts to; nothing when it told of none and of no image. */
export function parseStreamedResponsesPayload(stream: string): UnknownRecord | undefined {
  let response: UnknownRecord | undefined
  const images: UnknownRecord[] = []
  for (const line of stream.split('\n')) {
    if (!line.startsWith('data:')) continue
    const event = asRecord(parseJson(line.slice('data:'.length)))
    if (Array.isArray(asRecord(event.response).output)) response = asRecord(event.response)
    const completed = { type: IMAGE_CALL, result: trimmedText(event.result), id: trimmedText(event.item_id) }
    const item =
      event.type === `response.${IMAGE_CALL}.completed` && completed.result ? completed : asRecord(event.item)
    if (isImageCall(item)) images.push(item)
  }
  // The opening event has an `output` too, still empty. It must not hide an image that arrived after it.
  return images.length && !recordList(response?.output).some(isImageCall) ? { ...response, output: images } : response
}

function outputText(payload: UnknownRecord): string {
  const parts = recordList(payload.output).flatMap(({ content }) => recordList(content))
  return firstText(payload.output_text, trimmedList(parts.map(({ text }) => text)).join('\n'))
}

export function readResponsesImage(payload: UnknownRecord) {
  const item = recordList(payload.output).find(isImageCall)
  if (!item) throw new Error('Responses 图片线路没有返回图片结果')
  return {
    base64: trimmedText(item.result),
    revisedPrompt: firstText(item.revised_prompt, item.revisedPrompt, outputText(payload)),
    requestId: firstText(item.id, payload.id),
  }
}

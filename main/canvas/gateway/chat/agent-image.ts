import { readJson } from '@main/cloud/answers'
import { asRecord, isRecord, trimmedList, trimmedText } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { loadImageReferences } from '../images/references'
import { requestStoryboardImage } from '../storyboard/image-request'
import { resolveManagedAgentImageModel } from './models'

const MAX_REQUEST_BYTES = 64 * 1024 * 1024

async function draw(exchange: GatewayExchange): Promise<void> {
  const { gateway, body, response } = exchange
  const refuse = (status: number, error: string, message: string, more: object = {}) =>
    writeJson(response, status, { success: false, error, message, ...more })

  const given = asRecord(await body.json(MAX_REQUEST_BYTES))
  const request = asRecord(given.requestBody)
  const requestedModel = trimmedText(given.model) || trimmedText(request.model)
  const prompt = trimmedText(request.prompt)
  if (!requestedModel || !prompt) {
    const code = 'CANVAS_AGENT_IMAGE_REQUEST_INVALID'
    return refuse(400, code, '砚舟画布 图片请求缺少模型或提示词。', { code })
  }
  const model = resolveManagedAgentImageModel(
    requestedModel,
    await gateway.options.getManagedModelCatalog(),
  )?.value.trim()
  if (!model) {
    const code = 'CANVAS_AGENT_IMAGE_MODEL_UNAVAILABLE'
    return refuse(503, code, '当前 TANSY 云端账号没有可用的图片模型。', { code })
  }

  const sources = Array.isArray(request.images) ? request.images : [request.image]
  const imageDataUrls = await loadImageReferences(exchange, trimmedList(sources))
  const answer = await requestStoryboardImage(gateway, { ...request, model, prompt, imageDataUrls })
  const payload = asRecord(await readJson(answer))
  const base64 = trimmedText(payload.imageBase64)
  const url = trimmedText(payload.imageUrl) || trimmedText(payload.url)
  if (!base64 && !url) return refuse(502, 'CANVAS_AGENT_IMAGE_RESPONSE_INVALID', '云端图片服务未返回图片。')
  const { providerTrace } = payload
  writeJson(response, 200, {
    created: Math.floor(Date.now() / 1000),
    data: [{ ...(base64 && { b64_json: base64 }), ...(url && { url }) }],
    model,
    ...(isRecord(providerTrace) && { providerTrace }),
  })
}

/** Storyboard pictures that the chat asks for. */
export async function handleAgentImage(exchange: GatewayExchange): Promise<void> {
  try {
    await draw(exchange)
  } catch (error) {
    answerFailure(exchange, 'managed TIDEWREN image', error, {
      fallbackCode: 'CANVAS_AGENT_IMAGE_FAILED',
      fallbackMessage: '砚舟画布 分镜图片云端生成失败。',
    })
  }
}

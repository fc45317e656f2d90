// Pictures that stand in no list of a character, scene or prop: covers and palettes.

import { buildAiRunDiagnostic, buildRunMeta, type RunFacts } from '@main/ai/runner/run-meta'
import type { AiService } from '@main/ai/service'
import { withBillingProject } from '@main/cloud/headers'
import { TansyImageRequestError } from '@main/cloud/images/errors'
import type { GenerateImage } from '@main/images/generate'
import { isStoppedByAuthor } from '@main/support/stop-reasons'
import type { GeneratedImageResult, GenerateImageRequest } from '@shared/ai/image-generation'
import type { AiSettingsInput } from '@shared/ai/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, isRecord, nowIso, trimmedText } from '@shared/values'
import type { AssetContext } from './context'
import { type PaletteStore, readPaletteOwner } from './palettes'

interface PictureChannelOptions
  extends Pick<AssetContext, 'channels' | 'orders' | 'withCancellableAiTask'>,
    Pick<AiService, 'recordRun'> {
  generateImage: GenerateImage
  storePalette: PaletteStore
}

function readImageRequest(payload: GenerateImageRequest) {
  const fields = asRecord(payload)
  const optional = (name: keyof GenerateImageRequest) => trimmedText(fields[name]) || undefined
  const settings: AiSettingsInput = isRecord(fields.settings) ? payload.settings : {}
  return {
    settings,
    projectId: trimmedText(fields.projectId),
    clientTaskId: trimmedText(fields.clientTaskId),
    prompt: trimmedText(fields.prompt),
    size: optional('size'),
    palette: readPaletteOwner(fields.paletteOf),
    options: {
      aspectRatio: optional('aspectRatio'),
      quality: optional('quality'),
      requestKind: optional('requestKind'),
      renderMode: optional('renderMode'),
      qualityIntent: optional('qualityIntent'),
      cloudTaskId: optional('cloudTaskId'),
    },
  }
}

export function registerPictureChannel(options: PictureChannelOptions): void {
  const { channels, orders, withCancellableAiTask, recordRun, generateImage, storePalette } = options

  channels.handle('generateImage', (payload, { windowId }) => {
    const { settings, projectId, clientTaskId, prompt, size, palette, options } = readImageRequest(payload)
    const startedAt = nowIso()
    const line = { provider: settings.provider, model: trimmedText(settings.imageModel) || settings.model }
    const record = (ending: Omit<RunFacts, 'task' | 'projectId' | 'settings' | 'startedAt'>) =>
      recordRun(buildRunMeta({ task: 'cover-generate', projectId, settings: line, startedAt, ...ending }))
    const onAccepted = (cloudTaskId: string) =>
      channels.send(windowId, 'onImageTaskAccepted', { clientTaskId, cloudTaskId })

    return withCancellableAiTask(clientTaskId, async (signal) => {
      try {
        if (!prompt) throw new Error('图片生成提示词不能为空。')
        const draw = () => generateImage(settings, prompt, size, { ...options, signal, onAccepted })
        const paidFor = () => withBillingProject(projectId, draw)
        async function store(drawn: GeneratedImageResult) {
          if (!palette) return drawn
          if (isStoppedByAuthor(signal)) throw signal.reason
          return { ...drawn, savedPath: await storePalette(projectId, palette, prompt, drawn.dataUrl) }
        }
        const content = [line, prompt, size, palette]
        // A cover belongs to no project, and is collected later by the id of its task.
        const result = await (projectId
          ? orders.awaiting({ projectId, name: '色卡' }, paidFor, { content, store })
          : paidFor())
        const text = result.revisedPrompt || '封面图片已生成'
        const image = { kind: 'image', url: result.sourceUrl || result.dataUrl, mimeType: 'image/*', title: '生成图片' }
        // The key names the kind, for an address that has no file extension.
        record({ status: 'success', usage: result.usage, replyText: text, output: { text, imageUrl: [image] } })
        return { success: true as const, result }
      } catch (cause) {
        const error = getErrorMessage(cause, '图片生成失败')
        const diagnostic = buildAiRunDiagnostic(cause, prompt ? 'model-or-response' : 'local-preparation')
        record({ status: 'error', error, diagnostic })
        return { success: false as const, error, refused: cause instanceof TansyImageRequestError }
      }
    })
  })
}

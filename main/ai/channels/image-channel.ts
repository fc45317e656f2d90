import type { HostChannels } from '@main/channels/types'
import { TansyImageRequestError } from '@main/cloud/images/errors'
import type { GenerateImage } from '@main/images/generate'
import type { OpenOrders } from '@main/support/open-orders'
import type { GenerateImageRequest } from '@shared/ai/image-generation'
import type { AiSettingsInput } from '@shared/ai/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, isRecord, nowIso, trimmedText } from '@shared/values'
import { buildAiRunDiagnostic, buildRunMeta, type RunFacts } from '../runner/run-meta'
import type { RunRelay } from '../runner/run-relay'
import type { RunningWork } from '../runner/running-work'
import type { TaskRunnerOptions } from '../runner/task-runner'

export interface ImageChannelOptions extends Pick<TaskRunnerOptions, 'withBillingProject'> {
  channels: HostChannels
  relay: Pick<RunRelay, 'recordRun'>
  work: Pick<RunningWork, 'run'>
  generateImage: GenerateImage
  orders: Pick<OpenOrders, 'awaiting'>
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

export function registerImageChannel({
  channels,
  relay,
  work,
  generateImage,
  orders,
  withBillingProject,
}: ImageChannelOptions) {
  channels.handle('generateImage', (payload, { windowId }) => {
    const { settings, projectId, clientTaskId, prompt, size, options } = readImageRequest(payload)
    const startedAt = nowIso()
    const line = { provider: settings.provider, model: trimmedText(settings.imageModel) || settings.model }
    const record = (ending: Omit<RunFacts, 'task' | 'projectId' | 'settings' | 'startedAt'>) =>
      relay.recordRun(buildRunMeta({ task: 'cover-generate', projectId, settings: line, startedAt, ...ending }))
    const onAccepted = (cloudTaskId: string) =>
      channels.send(windowId, 'onImageTaskAccepted', { clientTaskId, cloudTaskId })

    return work.run(async (signal) => {
      try {
        if (!prompt) throw new Error('图片生成提示词不能为空。')
        const draw = () => generateImage(settings, prompt, size, { ...options, signal, onAccepted })
        const paidFor = () => withBillingProject(projectId, draw)
        // A cover belongs to no project, and is collected later by the id of its task.
        const result = await (projectId ? orders.awaiting({ projectId, name: '色卡' }, paidFor) : paidFor())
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
    }, clientTaskId)
  })
}

import type { HostChannels } from '@main/channels/types'
import { asRecord, trimmedList, trimmedText } from '@shared/values'
import { deleteReferenceImages, type ReferencePlace, saveReferenceImage } from './reference-files'
import type { VisionSources } from './vision'

function placeOf(request: unknown): ReferencePlace | undefined {
  const projectId = trimmedText(asRecord(request).projectId)
  const referenceId = trimmedText(asRecord(request).referenceId)
  return projectId && referenceId ? { projectId, referenceId } : undefined
}

export function startVisualStyle({ channels, ...options }: Omit<VisionSources, 'signal'> & { channels: HostChannels }) {
  const { assets } = options.workspace
  const quitting = new AbortController()
  const sources = { ...options, signal: quitting.signal }

  channels.handle('saveVisualStyleReferenceImage', async (request) => {
    const place = placeOf(request)
    const image = trimmedText(asRecord(request).dataUrl)
    if (!place || !image) return { success: false, error: '缺少参考图、项目 ID 或参考图 ID' }
    return { success: true, ...(await saveReferenceImage(assets, place, image, request.crop)) }
  })

  channels.handle('deleteVisualStyleReferenceImages', async (request) => {
    const place = placeOf(request)
    if (!place) return { success: false, error: '缺少项目 ID 或参考图 ID' }
    await deleteReferenceImages(assets, place, trimmedList(request.paths))
    return { success: true }
  })

  channels.handle('analyzeVisualStyleReferences', async (request) => {
    const { analyzeReferences } = await import('./vision')
    return { success: true, ...(await analyzeReferences(sources, asRecord(request))) }
  })

  channels.handle('extractSceneColorPalettePrompt', async (request) => {
    const { extractPalettePrompt } = await import('./vision')
    return { success: true, prompt: await extractPalettePrompt(sources, asRecord(request)) }
  })

  return { stop: () => quitting.abort() }
}

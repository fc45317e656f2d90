import type { AssetFiles } from '@main/asset-files/files'
import type { HostChannels } from '@main/channels/types'
import type { FfmpegTools } from '@main/support/ffmpeg'
import { sha256Of } from '@main/support/file-digests'
import { parseStoryboardBlockingMap } from '@shared/storyboard/blocking-map'
import { asList, asRecord, finiteNumber, isRecord, trimmedText } from '@shared/values'
import { resolveWorkspaceImageValueToDataUrl } from '../image-values'
import { buildBlockingMapMarks } from './blocking-marks'

const RENDER_TIMEOUT_MS = 30_000
const MAX_SCENE_NAME_LENGTH = 256
const MAX_SCENE_PART_LENGTH = 60

const pngDataUrl = (bytes: Buffer) => `data:image/png;base64,${bytes.toString('base64')}`

function readBlockingMapRequest(request: unknown) {
  if (!isRecord(request)) throw new Error('站位图请求无效')
  const { text, sceneName } = request
  if (typeof text !== 'string') throw new Error('缺少站位图文本')
  if (typeof sceneName !== 'string' || !sceneName.trim() || sceneName.length > MAX_SCENE_NAME_LENGTH)
    throw new Error('站位图场景名无效')
  const scenePart = [...sceneName.trim().replace(/[\p{Cc}"<>:/\\|?*]/gu, '_')].slice(0, MAX_SCENE_PART_LENGTH).join('')
  return { text, scenePart }
}

export function registerAnnotationChannels(options: {
  channels: HostChannels
  assets: AssetFiles
  findMediaTools(): Promise<FfmpegTools>
}): void {
  const { channels, assets, findMediaTools } = options

  async function render(source: string | undefined, marks: readonly unknown[], shownWidth?: number): Promise<Buffer> {
    const { rasterizeAnnotatedImageBytes } = await import('./rasterize')
    const options = { ...(await findMediaTools()), timeoutMs: RENDER_TIMEOUT_MS, shownWidth }
    return rasterizeAnnotatedImageBytes(source, marks, options)
  }

  channels.handle('renderAnnotatedAssetImage', async (request) => {
    const fields = asRecord(request)
    const source = trimmedText(fields.source)
    const marks = asList(fields.annotations)
    if (!source || !marks.length) return { success: false, error: '缺少原图或标注内容' }
    const shownWidth = finiteNumber(fields.shownWidth)
    const png = await render(await resolveWorkspaceImageValueToDataUrl(assets, source), marks, shownWidth)
    return { success: true, dataUrl: pngDataUrl(png) }
  })

  channels.handle('renderBlockingMapImage', async (request) => {
    const { text, scenePart } = readBlockingMapRequest(request)
    const png = await render(undefined, buildBlockingMapMarks(parseStoryboardBlockingMap(text)))
    // By this name a script split knows the picture for a blocking map.
    const fileName = `站位图-${scenePart}-${sha256Of(png).slice(0, 16)}.png`
    return { success: true, dataUrl: pngDataUrl(png), fileName, metadata: { kind: 'generic' } }
  })
}

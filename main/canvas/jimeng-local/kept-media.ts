import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { removeLeftFolders } from '@desktop/system/left-folders'
import { writeFileAtomic } from '@main/support/atomic-file'
import { limitBytes } from '@main/support/download'
import type { JimengLocalTaskParams } from '@shared/jimeng/tasks'

/** No kind of reference may be larger. */
const MAX_BYTES = 100 * 1024 * 1024
const FOLDER = 'jimeng-materials-'

export type TaskMedia = Partial<JimengLocalTaskParams>

/** The addresses and paths that a task refers to. */
export function sourcesOf(media: TaskMedia): string[] {
  const { firstFramePath, lastFramePath, referenceImagePaths = [], images = [], videos = [], audios = [] } = media
  const sources = [firstFramePath, lastFramePath, ...referenceImagePaths, ...images, ...videos, ...audios]
  return sources.flatMap((source) => source || [])
}

async function keep(address: string, folder: string, token: string): Promise<string> {
  const response = await fetch(address, { headers: { 'X-VQ-Canvas-Token': token }, redirect: 'error' })
  if (!response.ok) throw new Error(`参考素材无法读取 (HTTP ${response.status})`)
  const path = join(folder, basename(new URL(address).pathname))
  await writeFileAtomic(
    path,
    limitBytes(response.body ?? [], MAX_BYTES, () => new Error('参考素材超过 100MB 限制')),
  )
  return path
}

/** A task can wait for hours, and the canvas may be closed by then: what it serves is copied for the task. */
export async function keepCanvasMedia(media: TaskMedia, canvasOrigin: string, token: string): Promise<TaskMedia> {
  const served = new Set(sourcesOf(media).filter((source) => canvasOrigin && source.startsWith(`${canvasOrigin}/`)))
  if (!served.size) return media
  // Nothing is submitted from what a killed studio has left.
  void removeLeftFolders(FOLDER).catch(() => {})
  const materialsDir = await mkdtemp(join(tmpdir(), `${FOLDER}${process.pid}-`))
  const paths = new Map<string, string>()
  try {
    for (const address of served) paths.set(address, await keep(address, join(materialsDir, `${paths.size}`), token))
  } catch (error) {
    await rm(materialsDir, { recursive: true, force: true })
    throw error
  }
  const pathOf = (source: string) => paths.get(source) ?? source
  const { firstFramePath, lastFramePath, characterVoiceBindings } = media
  return {
    ...media,
    materialsDir,
    firstFramePath: firstFramePath && pathOf(firstFramePath),
    lastFramePath: lastFramePath && pathOf(lastFramePath),
    referenceImagePaths: media.referenceImagePaths?.map(pathOf),
    images: media.images?.map(pathOf),
    videos: media.videos?.map(pathOf),
    audios: media.audios?.map(pathOf),
    characterVoiceBindings: characterVoiceBindings?.map((binding) => ({
      ...binding,
      imageUrl: pathOf(binding.imageUrl),
      audioUrl: binding.audioUrl && pathOf(binding.audioUrl),
    })),
  }
}

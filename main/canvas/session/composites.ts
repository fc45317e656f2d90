import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { isProjectId } from '@shared/projects/id'
import { nowIso } from '@shared/values'
import type { StoryboardComposite } from '../gateway/options'

/** Keeps a storyboard picture in the canvas library, where the canvas lists it by its manifest. */
export async function keepStoryboardComposite(
  libraryFolder: string,
  activeProjectId: string,
  { bytes, extension, mimeType, imageModel, layout, sceneCount, ...composite }: StoryboardComposite,
): Promise<{ imageUrl: string } | undefined> {
  const projectId = isProjectId(composite.projectId) ? composite.projectId : activeProjectId
  if (!projectId || !bytes.length || !/^[a-z\d]+$/i.test(extension)) return undefined

  const id = `storyboard-${Date.now()}-${randomUUID().slice(0, 8)}`
  const filename = `${id}.${extension}`
  const folder = join(libraryFolder, 'media', projectId, 'images')
  const manifest = {
    id,
    filename,
    projectId,
    type: 'images',
    model: imageModel,
    prompt: `Storyboard composite (${sceneCount} panels)`,
    mimeType,
    createdAt: nowIso(),
    source: { operation: 'storyboard-composite', layout, sceneCount },
  }
  const image = join(folder, filename)
  await writePrivateFile(image, bytes)
  try {
    await writePrivateFile(join(folder, `${id}.json`), `${JSON.stringify(manifest, undefined, 2)}\n`)
  } catch (error) {
    await rm(image, { force: true })
    throw error
  }
  return { imageUrl: `/library/media/${encodeURIComponent(projectId)}/images/${encodeURIComponent(filename)}` }
}

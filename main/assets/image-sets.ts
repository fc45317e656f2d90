// Writes the files of a new picture into its entity's folder, and answers the list that then results.
import { readFile } from 'node:fs/promises'
import { imageExtensionFromDataUrl } from '@main/asset-files/data-urls'
import { type AssetFiles, statusOfAsset } from '@main/asset-files/files'
import { buildProjectAssetRelativePath } from '@main/asset-files/paths'
import type { CloudClient } from '@main/cloud/client'
import { CLOUD_OUTPUT_TYPES } from '@main/cloud/images/types'
import { sha256Of } from '@main/support/file-digests'
import { logError } from '@main/support/log-error'
import type { CloudImageOutput } from '@shared/ai/image-generation'
import type { AssetKind } from '@shared/assets/kinds'
import { isAssetRelativePath, isCloudAssetMediaReference } from '@shared/images/references'
import { CHARACTER_IMAGE_ASPECT_RATIO_LABEL } from '@shared/images/sizes'
import { groupBy, uniqueBy } from '@shared/values'
import { splitFourViewDataUrlIntoParts } from './boards/four-view'
import { resolveGeneratedImageValueToDataUrl, resolveWorkspaceImageValueToDataUrl } from './image-values'
import type { ImageWorker } from './worker/client'

export interface AssetTarget {
  kind: AssetKind
  projectId: string
  entityId: string
}

export interface NewImage extends AssetTarget {
  /** Names the files, so that saving a task twice adds nothing. */
  taskId: string
  /** A data URL or a web address; not read when there are outputs. */
  dataUrl: string
  /** The pictures of a cloud task that made several. They are fetched by its id. */
  cloudImageOutputs?: CloudImageOutput[]
  aspectRatio?: string
  splitFourView?: boolean
  /** The variant of the character that it shows, and that lists it too. */
  variantId?: string
}

export interface ImageSetOptions {
  assets: AssetFiles
  worker: Pick<ImageWorker, 'saveGeneratedGraphDataUrl' | 'saveGeneratedGraphImageSet'>
  cloud: Pick<CloudClient, 'ensureDuskmereSession' | 'authHeaders'>
}

export const isStoredImageReference = (image: string) => isAssetRelativePath(image) || isCloudAssetMediaReference(image)

function taskToken(taskId: string): string {
  const token = taskId.trim().replace(/[^\w-]+/g, '-')
  return token.slice(0, 96) || sha256Of(taskId).slice(0, 32)
}

export function holdsTaskImage(images: Iterable<string>, taskId: string): boolean {
  const pattern = new RegExp(`-task-${taskToken(taskId)}(?:-[0-3])?\\.(?:png|jpe?g|webp|gif)$`)
  return [...images].some((image) => pattern.test(image))
}

/** The list and then the new files, but for those whose bytes it has. Only files of a new one's size are read. */
export async function dedupeProjectImagePaths(
  assets: AssetFiles,
  listed: string[],
  written: string[],
): Promise<string[]> {
  const images = [...new Set([...listed, ...written])]
  const bySize = groupBy(images, (image) => statusOfAsset(assets, image)?.size)
  const hashes = new Map<string, string>()
  for (const alike of bySize.values()) {
    if (alike.length < 2 || !alike.some((image) => written.includes(image))) continue
    for (const image of alike) {
      const bytes = await readFile(assets.assetFilePathFromRelative(image)).catch(() => undefined)
      if (bytes) hashes.set(image, sha256Of(bytes))
    }
  }
  return uniqueBy(images, (image) => hashes.get(image) ?? image)
}

function pathOf({ kind, projectId, entityId }: AssetTarget, name: string): string {
  return buildProjectAssetRelativePath({ projectId, kind: kind.kind, entityId, fileName: `${kind.kind}-${name}` })
}

const taskPathOf = (image: NewImage, ending: string) => pathOf(image, `task-${taskToken(image.taskId)}${ending}`)

/** Makes a file of every entry that is none. One that fails stays as it is: it may be the only copy. */
async function preserveProjectEntityImages(assets: AssetFiles, image: NewImage, existing: string[]) {
  async function preserve(entry: string, position: number): Promise<string> {
    try {
      const dataUrl = await resolveWorkspaceImageValueToDataUrl(assets, entry)
      const name = `preserved-${Date.now()}-${position}-${image.taskId.slice(0, 8)}`
      return await assets.saveDataUrlToAsset(dataUrl, pathOf(image, `${name}.${imageExtensionFromDataUrl(dataUrl)}`))
    } catch (error) {
      logError(`[image-save] entry ${position} of ${image.entityId} stays as it is:`, error)
      return entry
    }
  }
  const preserved: string[] = []
  for (const [position, entry] of existing.entries()) {
    preserved.push(isStoredImageReference(entry) ? entry : await preserve(entry, position))
  }
  return preserved
}

async function writeFourViews(assets: AssetFiles, image: NewImage, dataUrl: string): Promise<string[]> {
  const parts = await splitFourViewDataUrlIntoParts(dataUrl)
  const stem = `four-view-${Date.now()}-${image.taskId.slice(0, 8)}`
  return Promise.all(
    parts.map((part) => assets.saveDataUrlToAsset(part.dataUrl, pathOf(image, `${stem}-${part.suffix}.png`))),
  )
}

async function saveCloudOutputs(
  { assets, worker, cloud }: ImageSetOptions,
  image: NewImage,
  outputs: CloudImageOutput[],
  existing: string[],
): Promise<string[]> {
  if (outputs.some(({ mimeType }) => !CLOUD_OUTPUT_TYPES.includes(mimeType))) throw new Error('云端图片类型无效')
  const session = await cloud.ensureDuskmereSession()
  const isCharacter = image.kind.kind === 'character'
  const { paths } = await worker.saveGeneratedGraphImageSet({
    cloudBaseUrl: session.cloudBaseUrl,
    headers: cloud.authHeaders(session),
    taskId: image.taskId,
    expectedAspectRatio: isCharacter ? image.aspectRatio || CHARACTER_IMAGE_ASPECT_RATIO_LABEL : undefined,
    outputs: outputs.map((output) => ({ ...output, relativePath: taskPathOf(image, `-${output.index}.png`) })),
  })
  const preserved = await preserveProjectEntityImages(assets, image, existing)
  // A task that was once saved as a single file has its first output there.
  const firstType = outputs[0]?.mimeType.replace('image/', '').replace('jpeg', 'jpg')
  const hasFirst = ['png', firstType].some((ext) => preserved.includes(taskPathOf(image, `.${ext}`)))
  return [...new Set([...preserved, ...paths.slice(hasFirst ? 1 : 0)])]
}

export async function saveProjectEntityImageAssetSet(options: ImageSetOptions, image: NewImage, existing: string[]) {
  if (image.cloudImageOutputs?.length) return saveCloudOutputs(options, image, image.cloudImageOutputs, existing)
  const { assets, worker } = options
  const dataUrl = await resolveGeneratedImageValueToDataUrl(image.dataUrl)
  const written = image.splitFourView
    ? await writeFourViews(assets, image, dataUrl)
    : [(await worker.saveGeneratedGraphDataUrl(dataUrl, taskPathOf(image, '.png'))).path]
  return dedupeProjectImagePaths(assets, await preserveProjectEntityImages(assets, image, existing), written)
}

import { existsSync, readdirSync, readFileSync, type Stats, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { writeFileAtomic, writeFileAtomicSync } from '@main/support/atomic-file'
import { sha256Of } from '@main/support/file-digests'
import { logWarning } from '@main/support/log-error'
import { assetMimeFromBytes } from '@main/support/media-types'
import { isCloudAssetMediaReference, isImageDataUrl } from '@shared/images/references'
import { trimmedText } from '@shared/values'
import { type BringFile, bringFile } from './cloud-files'
import { bufferFromDataUrl, imageExtensionFromDataUrl } from './data-urls'
import {
  assetFilePathFromRelative,
  normalizeAssetRelativePath,
  type ProjectAssetPlace,
  projectAssetFolder,
  sanitizeSegment,
} from './paths'

/** The managed files under one data directory. Whatever writes answers the stored form of the path. */
export interface AssetFiles {
  assetFilePathFromRelative(relativePath: string): string
  /** For whoever reads the file: one that only the cloud has is fetched first. Takes references to a team's media too. */
  localFile(image: string): Promise<string>
  readAssetAsDataUrl(image: string): Promise<string>
  saveBufferToAsset(bytes: Uint8Array, relativePath: string): Promise<string>
  saveDataUrlToAsset(dataUrl: string, relativePath: string): Promise<string>
  saveDataUrlToAssetSync(dataUrl: string, relativePath: string): string
  /** Moves an inline image into a file, never over another image. What is none, or cannot be written, stays. */
  migrateDataUrlImageSync(value: unknown, place: ProjectAssetPlace & { fileName: string }): string
}

/** Nothing for what is no file. A hundred of these take less time than a hundred waits for the same. */
export function statusOfAsset(assets: AssetFiles, image: string): Stats | undefined {
  try {
    return statSync(assets.assetFilePathFromRelative(image))
  } catch {
    return undefined
  }
}

/** Only a file of the very same size is read, so a folder of large images costs one listing. */
function findFileWithBytes(directory: string, bytes: Buffer): string | undefined {
  if (!existsSync(directory)) return undefined
  return readdirSync(directory).find((name) => {
    const file = join(directory, name)
    const stats = statSync(file)
    return !name.endsWith('.tmp') && stats.isFile() && stats.size === bytes.length && readFileSync(file).equals(bytes)
  })
}

/** `bringMedium` answers the path under which it has put the medium of a reference. */
export function createAssetFiles(
  dataDirectory: string,
  bring: BringFile = async () => {},
  bringMedium?: (reference: string) => Promise<string>,
): AssetFiles {
  const fileOf = (relativePath: string) => assetFilePathFromRelative(dataDirectory, relativePath)
  const localFile = async (image: string) =>
    bringMedium && isCloudAssetMediaReference(image)
      ? fileOf(await bringMedium(image))
      : bringFile(fileOf(image), normalizeAssetRelativePath(image), bring)

  async function saveBufferToAsset(bytes: Uint8Array, relativePath: string) {
    if (!(bytes instanceof Uint8Array) || bytes.length === 0) throw new Error('资源文件为空')
    await writeFileAtomic(fileOf(relativePath), bytes)
    return normalizeAssetRelativePath(relativePath)
  }

  function storeInlineImage(dataUrl: string, place: ProjectAssetPlace & { fileName: string }): string {
    const ext = sanitizeSegment(imageExtensionFromDataUrl(dataUrl), 'png')
    const bytes = bufferFromDataUrl(dataUrl)
    const folder = projectAssetFolder(place)
    const twin = findFileWithBytes(fileOf(folder), bytes)
    if (twin) return `${folder}/${twin}`

    const stem = `${folder}/${sanitizeSegment(place.fileName.replace(/\.[^.]*$/, ''), 'image')}`
    const hash = () => sha256Of(bytes).slice(0, 16)
    const path = existsSync(fileOf(`${stem}.${ext}`)) ? `${stem}-${hash()}.${ext}` : `${stem}.${ext}`
    writeFileAtomicSync(fileOf(path), bytes)
    return path
  }

  return {
    assetFilePathFromRelative: fileOf,
    localFile,
    saveBufferToAsset,
    saveDataUrlToAsset: async (dataUrl, relativePath) => saveBufferToAsset(bufferFromDataUrl(dataUrl), relativePath),
    saveDataUrlToAssetSync(dataUrl, relativePath) {
      writeFileAtomicSync(fileOf(relativePath), bufferFromDataUrl(dataUrl))
      return normalizeAssetRelativePath(relativePath)
    },
    async readAssetAsDataUrl(image) {
      const file = await localFile(image)
      const bytes = await readFile(file)
      return `data:${assetMimeFromBytes(bytes, extname(file))};base64,${bytes.toString('base64')}`
    },
    migrateDataUrlImageSync(value, place) {
      const image = trimmedText(value)
      if (!isImageDataUrl(image)) return image
      try {
        return storeInlineImage(image, place)
      } catch (error) {
        logWarning(`[assets] ${place.fileName} stays inline:`, error)
        return image
      }
    },
  }
}

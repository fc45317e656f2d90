import { readFile, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { DECODING } from '@main/asset-files/image-checks'
import { writeFileAtomic } from '@main/support/atomic-file'
import { relativeManagedPath } from '@main/support/managed-path'
import sharp from 'sharp'
import { type CloudImageSet, persistCloudImageSet, persistGeneratedDataUrl } from './persist-images'
import { createThumbnailCache } from './thumbnail-cache'

const TEMPLATE_FILE_NAME = /^ct-\d\d-\d\d(?:-\d\d)?\.webp$/
const MAX_TEMPLATE_BYTES = 8 * 1024 * 1024
const MAX_TEMPLATE_PIXELS = 4_000_000

async function readTemplate(templateRoot: string, fileName: string): Promise<Buffer> {
  if (!TEMPLATE_FILE_NAME.test(fileName)) throw new Error('无效的角色模板图片')
  const [root, file] = await Promise.all([realpath(templateRoot), realpath(join(templateRoot, fileName))])
  if (!relativeManagedPath(root, file)) throw new Error('角色模板图片超出内置目录')
  const stats = await stat(file)
  if (!stats.isFile() || stats.size < 1 || stats.size > MAX_TEMPLATE_BYTES) throw new Error('角色模板图片大小无效')
  return readFile(file)
}

async function saveTemplateImage(templateRoot: string, fileName: string, destination: string): Promise<void> {
  await writeFileAtomic(destination, await readTemplate(templateRoot, fileName))
}

/** The one type of picture that every clipboard takes. */
async function templateImageAsPng(templateRoot: string, fileName: string): Promise<Uint8Array> {
  return sharp(await readTemplate(templateRoot, fileName), { ...DECODING, limitInputPixels: MAX_TEMPLATE_PIXELS })
    .png()
    .toBuffer()
}

export interface ImageWorkerFolders {
  assetRoot: string
  cacheRoot: string
  templateRoot: string
}

export type ImageWorkerOperations = ReturnType<typeof createImageWorkerOperations>

export function createImageWorkerOperations({ assetRoot, cacheRoot, templateRoot }: ImageWorkerFolders) {
  return {
    thumbnail: createThumbnailCache({ assetRoot, cacheRoot }).thumbnail,
    persistGeneratedDataUrl: (dataUrl: string, relativePath: string) =>
      persistGeneratedDataUrl(assetRoot, dataUrl, relativePath),
    persistCloudImageSet: (set: CloudImageSet) => persistCloudImageSet(assetRoot, set),
    saveTemplateImage: (fileName: string, destination: string) =>
      saveTemplateImage(templateRoot, fileName, destination),
    templateImageAsPng: (fileName: string) => templateImageAsPng(templateRoot, fileName),
  }
}

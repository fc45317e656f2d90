import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { DigestOfFile, FileDigest } from '@main/support/file-digests'
import { sniffImageMime } from '@main/support/media-types'
import { errorMessage } from '@shared/values'
import { IMAGE_FILE } from './references'

export interface ManagedImage extends FileDigest {
  projectId: string
  localPath: string
  /** Empty when the bytes are no image. */
  mime: string
  error: string
}

const ROOT = 'assets/projects'
const BUCKETS = ['characters', 'scenes', 'props']
const SNIFFED_LENGTH = 16

async function readHead(path: string): Promise<Uint8Array> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFFED_LENGTH), 0, SNIFFED_LENGTH, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

async function inspect(path: string, digestOf: DigestOfFile) {
  try {
    const { size, sha256 } = await digestOf(path)
    const mime = sniffImageMime(await readHead(path)) ?? ''
    return { size, sha256, mime, error: mime ? '' : '文件扩展名与真实图片头不匹配' }
  } catch (error) {
    return { size: 0, sha256: '', mime: '', error: errorMessage(error) }
  }
}

/** The pictures in the folders of characters, scenes and props. */
export async function listManagedImages(
  dataDir: string,
  projectIds: ReadonlySet<string> | undefined,
  digestOf: DigestOfFile,
): Promise<ManagedImage[]> {
  async function namesIn(folder: string, isWanted: 'isDirectory' | 'isFile'): Promise<string[]> {
    const entries = await readdir(join(dataDir, folder), { withFileTypes: true }).catch(() => [])
    return entries.filter((entry) => entry[isWanted]()).map(({ name }) => name)
  }
  const images: ManagedImage[] = []
  for (const projectId of await namesIn(ROOT, 'isDirectory')) {
    if (projectIds && !projectIds.has(projectId)) continue
    for (const bucket of BUCKETS) {
      for (const entityId of await namesIn(`${ROOT}/${projectId}/${bucket}`, 'isDirectory')) {
        const folder = `${ROOT}/${projectId}/${bucket}/${entityId}`
        for (const name of (await namesIn(folder, 'isFile')).filter((file) => IMAGE_FILE.test(file))) {
          const localPath = `${folder}/${name}`
          images.push({ projectId, localPath, ...(await inspect(join(dataDir, localPath), digestOf)) })
        }
      }
    }
  }
  return images
}

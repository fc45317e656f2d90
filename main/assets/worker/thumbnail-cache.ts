// Small file calls are synchronous here: the thread is the worker's own, and a wait would cost more than the call.
import { randomUUID } from 'node:crypto'
import { readFileSync, realpathSync, statSync } from 'node:fs'
import { mkdir, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DECODING, MAX_IMAGE_BYTES } from '@main/asset-files/image-checks'
import { sha256Of } from '@main/support/file-digests'
import { relativeManagedPath } from '@main/support/managed-path'
import { errorMessage } from '@shared/values'
import sharp from 'sharp'
import { ASSET_THUMBNAIL_EDGE, makeThumbnail, type Thumbnail, thumbnailDataUrl, WEBP_QUALITY } from './make-thumbnail'

const MAX_THUMBNAIL_BYTES = 2 * 1024 * 1024
const MAX_CACHE_BYTES = 256 * 1024 * 1024
const WRITES_PER_PRUNE = 64
const ENTRY_NAME = /^[0-9a-f]{64}\.webp$/
const SOURCE_REFUSED = '图片文件为空或超过 50 MB 限制'

export type ThumbnailSource = { filePath: string } | { bytes: Uint8Array }

interface ThumbnailResult {
  dataUrl: string
  width: number
  height: number
  cacheHit: boolean
}

/** Changes whenever the file does, so that an entry is never stale. */
function signatureOf(file: string): string {
  const stats = statSync(file, { bigint: true })
  if (!stats.isFile() || stats.size < 1 || stats.size > MAX_IMAGE_BYTES) throw new Error(SOURCE_REFUSED)
  return [stats.dev, stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join(':')
}

/** Decoded in full, so that a damaged entry is replaced rather than shown. */
async function readEntry(entry: string): Promise<Thumbnail | undefined> {
  const bytes = readFileSync(entry)
  if (bytes.length > MAX_THUMBNAIL_BYTES || bytes.toString('latin1', 8, 12) !== 'WEBP') return undefined
  const now = new Date()
  void utimes(entry, now, now).catch(() => {})
  const { width, height } = (await sharp(bytes, DECODING).raw().toBuffer({ resolveWithObject: true })).info
  return Math.max(width, height) > ASSET_THUMBNAIL_EDGE ? undefined : { bytes, width, height }
}

/** An entry's modification time is that of its last use. */
async function prune(cacheRoot: string, maxBytes: number, isInUse: (entry: string) => boolean): Promise<void> {
  const entries: { path: string; size: number; usedAt: number }[] = []
  for (const name of (await readdir(cacheRoot)).filter((name) => ENTRY_NAME.test(name))) {
    const path = join(cacheRoot, name)
    const stats = await stat(path).catch(() => undefined)
    if (stats?.isFile()) entries.push({ path, size: stats.size, usedAt: stats.mtimeMs })
  }
  let total = entries.reduce((sum, { size }) => sum + size, 0)
  for (const { path, size } of entries.sort((a, b) => a.usedAt - b.usedAt)) {
    if (total <= maxBytes) return
    if (isInUse(path)) continue
    await rm(path, { force: true })
    total -= size
  }
}

/** Serves one request at a time: its caller sees to that. */
export function createThumbnailCache(options: { assetRoot: string; cacheRoot: string; maxCacheBytes?: number }) {
  const { assetRoot, cacheRoot, maxCacheBytes = MAX_CACHE_BYTES } = options
  let writes = 0
  let pruning: Promise<void> | undefined
  let entryInUse = ''

  function open(source: ThumbnailSource) {
    if ('bytes' in source) {
      if (source.bytes.length < 1 || source.bytes.length > MAX_IMAGE_BYTES) throw new Error(SOURCE_REFUSED)
      return { input: source.bytes, identity: sha256Of(source.bytes), hasChanged: () => false }
    }
    const [root, file] = [realpathSync.native(assetRoot), realpathSync.native(source.filePath)]
    if (!relativeManagedPath(root, file)) {
      throw Object.assign(new Error('图片路径不在本机受管资产范围内'), { code: 'asset-outside-managed-folder' })
    }
    const signature = signatureOf(file)
    const hasChanged = () => signatureOf(file) !== signature
    return { input: file, identity: `${file}\0${signature}`, hasChanged }
  }

  // Not flushed to the disk: an entry that a power cut has damaged is made again.
  async function writeEntry(entry: string, bytes: Buffer): Promise<void> {
    const temporary = `${entry}.tmp-${randomUUID()}`
    try {
      await mkdir(cacheRoot, { recursive: true })
      await writeFile(temporary, bytes, { flag: 'wx' })
      await rename(temporary, entry)
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {})
      const message = `图片预览缓存无法写入，请检查磁盘空间和权限：${errorMessage(error)}`
      throw Object.assign(new Error(message), { code: 'asset-thumbnail-cache-write-failed' })
    }
    if (writes++ % WRITES_PER_PRUNE !== 0) return
    pruning ??= prune(cacheRoot, maxCacheBytes, (path) => path === entryInUse)
      .catch(() => {})
      .finally(() => (pruning = undefined))
  }

  async function thumbnail(source: ThumbnailSource): Promise<ThumbnailResult> {
    const { input, identity, hasChanged } = open(source)
    const key = sha256Of(`thumbnail-v1-webp-${WEBP_QUALITY}-${ASSET_THUMBNAIL_EDGE}\0${identity}`)
    const entry = join(cacheRoot, `${key}.webp`)
    entryInUse = entry
    const cached = await readEntry(entry).catch(() => undefined)
    const preview = cached ?? (await makeThumbnail(input))
    if (!cached) {
      if (hasChanged()) throw new Error('图片正在更新，请重试')
      if (preview.bytes.length > MAX_THUMBNAIL_BYTES) throw new Error('缩略图缓存大小无效')
      await writeEntry(entry, preview.bytes)
    }
    return { dataUrl: thumbnailDataUrl(preview), width: preview.width, height: preview.height, cacheHit: !!cached }
  }

  return { thumbnail, pruned: async () => pruning }
}

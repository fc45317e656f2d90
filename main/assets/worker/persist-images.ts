// Whatever type a picture arrives in, a verified PNG stands at its path in the end, or nothing.
import { randomUUID } from 'node:crypto'
import { mkdir, open, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import {
  MAX_IMAGE_BYTES,
  normalizeGeneratedImageFile,
  validateCharacterImageDimensions,
} from '@main/asset-files/image-checks'
import { ASSETS_DIR_NAME } from '@main/asset-files/paths'
import { CLOUD_OUTPUT_TYPES, IMAGE_GATEWAY_PATH, MAX_CLOUD_OUTPUTS } from '@main/cloud/images/types'
import { syncDirectory } from '@main/support/atomic-file'
import { contentTypeOf } from '@main/support/download'
import { relativeManagedPath } from '@main/support/managed-path'
import type { CloudImageOutput } from '@shared/ai/image-generation'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { isAssetRelativePath } from '@shared/images/references'
import sharp from 'sharp'

const DATA_URL_HEAD = /^data:image\/(?:png|jpe?g|webp|gif);base64,/i
const MAX_PAYLOAD_LENGTH = Math.ceil((MAX_IMAGE_BYTES * 4) / 3) + 4
const DOWNLOAD_TIMEOUT_MS = 120_000

export interface CloudImageSet {
  cloudBaseUrl: string
  headers: Record<string, string>
  taskId: string
  /** Another ratio is only logged. */
  expectedAspectRatio?: string
  outputs: (CloudImageOutput & { relativePath: string })[]
}

/** The file for a managed path, in a folder that exists and that no link leads out of. */
async function prepareTarget(assetRoot: string, relativePath: string, subject: '图片' | '云端图片'): Promise<string> {
  if (!isAssetRelativePath(relativePath) || !relativePath.endsWith('.png')) throw new Error(`${subject}保存路径无效`)
  const target = join(assetRoot, relativePath.slice(ASSETS_DIR_NAME.length))
  await mkdir(dirname(target), { recursive: true })
  const file = join(await realpath(dirname(target)), basename(target))
  if (!relativeManagedPath(await realpath(assetRoot), file)) throw new Error(`${subject}保存路径超出项目资产范围`)
  return file
}

const discard = (...files: string[]) => Promise.all(files.map((file) => rm(file, { force: true })))

/** Turns the file into a PNG that has reached the disk: a row is about to name it. */
async function normalizeInPlace(file: string): Promise<void> {
  // Not named ".png": what a hard end leaves behind must not pass for a picture of the entity.
  const png = `${file}.normalized`
  try {
    await normalizeGeneratedImageFile(file, png, { imageLibrary: sharp })
    const handle = await open(png, 'r+')
    await handle.sync().finally(() => handle.close())
    await rename(png, file)
  } finally {
    await discard(png)
  }
}

export async function persistGeneratedDataUrl(assetRoot: string, dataUrl: string, relativePath: string) {
  const target = await prepareTarget(assetRoot, relativePath, '图片')
  const head = DATA_URL_HEAD.exec(dataUrl)?.[0]
  const payload = head ? dataUrl.slice(head.length) : ''
  const padding = payload.endsWith('==') ? 2 : Number(payload.endsWith('='))
  const isBase64 = payload.length > padding && !/[^A-Za-z0-9+/]/.test(payload.slice(0, payload.length - padding))
  if (!isBase64 || payload.length > MAX_PAYLOAD_LENGTH) throw new Error('图片数据无效或过大')
  const source = `${target}.source-${randomUUID()}`
  try {
    await writeFile(source, payload, { encoding: 'base64', flag: 'wx', mode: 0o600 })
    await normalizeInPlace(source)
    await rename(source, target)
    await syncDirectory(dirname(target))
    return { path: relativePath }
  } finally {
    await discard(source)
  }
}

async function* limited(body: AsyncIterable<Uint8Array>, announcedBytes?: number) {
  let size = 0
  for await (const chunk of body) {
    size += chunk.length
    if (size > MAX_IMAGE_BYTES) throw new Error('云端图片超过 50 MB 限制')
    yield chunk
  }
  if (size === 0 || (announcedBytes !== undefined && size !== announcedBytes)) throw new Error('云端图片下载不完整')
}

async function downloadOutput(set: CloudImageSet, { index, sizeBytes }: CloudImageOutput, file: string) {
  const url = new URL(`${IMAGE_GATEWAY_PATH}/tasks/${set.taskId}/result?index=${index}`, set.cloudBaseUrl)
  const response = await fetch(url, {
    headers: { ...set.headers, Accept: 'image/*' },
    // A redirect would take the account's token elsewhere.
    redirect: 'error',
    signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
  })
  try {
    if (!response.ok || !response.body) throw new Error(`领取云端图片失败：HTTP ${response.status}`)
    if (!CLOUD_OUTPUT_TYPES.includes(contentTypeOf(response))) throw new Error('云端图片类型无效')
    await writeFile(file, limited(response.body, sizeBytes), { flag: 'wx', mode: 0o600 })
  } finally {
    await response.body?.cancel().catch(() => {})
  }
}

async function verifyOutput({ taskId, expectedAspectRatio }: CloudImageSet, index: number, file: string) {
  await normalizeInPlace(file)
  const { format, width, height } = await sharp(file).metadata()
  if (format !== 'png') throw new Error('云端图片无法解码或类型不一致')
  if (!expectedAspectRatio) return
  const facts = { width, height, requestedAspectRatio: expectedAspectRatio }
  const verdict = validateCharacterImageDimensions(facts)
  if (verdict.valid) return
  const details = { taskId, index, ...facts, reason: verdict.reason }
  console.warn('[image-generate] character result ratio differs from requested aspect ratio:', details)
}

function assertUsable({ cloudBaseUrl, taskId, outputs }: CloudImageSet): void {
  const url = URL.canParse(cloudBaseUrl) ? new URL(cloudBaseUrl) : undefined
  const hasOutputs = outputs.length >= 1 && outputs.length <= MAX_CLOUD_OUTPUTS
  if (!url || url.username || url.password || !/^[A-Za-z0-9-]{1,128}$/.test(taskId) || !hasOutputs) {
    throw new Error('云端图片接收参数无效')
  }
  secureServiceUrl(cloudBaseUrl, '云端')
}

/** All or nothing: the files are moved into place only when every one of them is whole. */
export async function persistCloudImageSet(assetRoot: string, set: CloudImageSet) {
  assertUsable(set)
  const staged: { temporary: string; target: string }[] = []
  try {
    for (const [position, output] of set.outputs.entries()) {
      if (output.index !== position || !CLOUD_OUTPUT_TYPES.includes(output.mimeType)) {
        throw new Error('云端图片保存路径无效')
      }
      const target = await prepareTarget(assetRoot, output.relativePath, '云端图片')
      const temporary = `${target}.partial-${randomUUID()}`
      staged.push({ temporary, target })
      await downloadOutput(set, output, temporary)
      await verifyOutput(set, position, temporary)
    }
    for (const { temporary, target } of staged) {
      await rename(temporary, target)
      await syncDirectory(dirname(target))
    }
    return { paths: set.outputs.map(({ relativePath }) => relativePath) }
  } finally {
    await discard(...staged.map(({ temporary }) => temporary))
  }
}

// What type a file has, by its first bytes where they tell, else by its name.
import { open } from 'node:fs/promises'
import { posix } from 'node:path'
import { assetMimeFromExtension, bareMimeType, sniffAssetMime } from '@main/support/media-types'
import { isOneOf } from '@shared/values'

const SNIFFED_LENGTH = 12

export const mimeFromPath = (path: string): string => assetMimeFromExtension(posix.extname(path))

export const normalizeWorkspaceAssetMime = bareMimeType

const familyOf = (mime: string) => mime.slice(0, mime.indexOf('/'))

/** A picture may have been stored under the name of another format, and so may a voice. */
export function workspaceAssetMimesCompatible(expected: string | undefined, actual: string | undefined): boolean {
  const [left, right] = [bareMimeType(expected), bareMimeType(actual)]
  if (!left || !right || left === right) return true
  return familyOf(left) === familyOf(right) && isOneOf(familyOf(left), ['image', 'audio'])
}

/** The type of bytes that were received for a file. Throws when they are not what was expected. */
export function workspaceAssetMimeForBytes(bytes: Uint8Array, path: string, expectedMime?: string): string {
  const sniffed = sniffAssetMime(bytes)
  const actual = sniffed ?? bareMimeType(mimeFromPath(path))
  const expected = bareMimeType(expectedMime)
  if (sniffed && expected === 'application/octet-stream') return actual
  const isProven = sniffed || !expected || expected === actual
  if (!isProven || !workspaceAssetMimesCompatible(expected, actual)) {
    throw new Error('云端资源校验失败，MIME 类型不一致')
  }
  return actual
}

export const detectWorkspaceAssetMime = (head: Uint8Array, path: string): string =>
  sniffAssetMime(head) ?? mimeFromPath(path)

export async function detectWorkspaceAssetMimeFromFile(file: string, path: string): Promise<string> {
  const handle = await open(file)
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(SNIFFED_LENGTH), 0, SNIFFED_LENGTH, 0)
    return detectWorkspaceAssetMime(buffer.subarray(0, bytesRead), path)
  } finally {
    await handle.close()
  }
}

import { createHash, hash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'

const MAX_REMEMBERED = 20_000

/** In hex. Thousands of hash objects would keep the garbage collector busy for longer than the hashing takes. */
export const sha256Of = (content: string | Uint8Array): string => hash('sha256', content)

export async function hashFile(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(path, { signal, highWaterMark: 1024 * 1024 })) hash.update(chunk)
  return hash.digest('hex')
}

export interface FileDigest {
  size: number
  /** In lower-case hex. */
  sha256: string
}

export type DigestOfFile = (path: string) => Promise<FileDigest>

/** Reads a file once for as long as it stays the same. */
export function createFileDigests(): DigestOfFile {
  const known = new Map<string, FileDigest & { identity: string }>()
  return async (path) => {
    const { ino, size, mtimeNs } = await stat(path, { bigint: true })
    const identity = `${ino}:${size}:${mtimeNs}`
    const remembered = known.get(path)
    if (remembered?.identity === identity) return remembered
    const digest = { identity, size: Number(size), sha256: await hashFile(path) }
    if (known.size >= MAX_REMEMBERED) known.clear()
    known.set(path, digest)
    return digest
  }
}

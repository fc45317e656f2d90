/*
 * Hashes the file it is sent with SHA-256 and posts back either the digest or an error text, so
 * each message gets one reply.
 */
import { errorMessage } from '@shared/values'

async function digest(file: unknown): Promise<string> {
  if (!(file instanceof Blob)) throw new Error('归档文件不可读取。')
  if (!globalThis.crypto?.subtle) throw new Error('当前页面无法安全校验归档内容。')
  const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', await file.arrayBuffer()))
  // Padding keeps two digits per byte: 10 becomes 0a.
  return [...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}

addEventListener('message', async ({ data }: MessageEvent<unknown>) => {
  const reply = await digest(data).then(
    (sha256) => ({ sha256 }),
    (error: unknown) => ({ error: errorMessage(error, '归档内容校验失败。') }),
  )
  postMessage(reply)
})

import { createReadStream } from 'node:fs'
import { createGunzip } from 'node:zlib'

const MAX_BYTES = 1024 ** 3
const MAX_LINE_LENGTH = 1_000_000

export const CLOUD_SYNC_CANCELED = '云端同步已取消，本机日报保留'

/** Unpacks a data file and hands over its lines, one at a time. */
export async function forIpCloudLines(
  path: string,
  signal: AbortSignal,
  onLine: (line: string) => void,
): Promise<void> {
  const decoder = new TextDecoder()
  let size = 0
  let rest = ''

  function read(text: string): void {
    const lines = (rest + text).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      if (!line || line.length > MAX_LINE_LENGTH) throw new Error('云端 IP 记录长度无效')
      onLine(line)
    }
    if (rest.length > MAX_LINE_LENGTH) throw new Error('云端 IP 记录过长')
  }

  const file = createReadStream(path, { signal })
  const unpacked = createGunzip()
  file.once('error', (error) => unpacked.destroy(error))
  try {
    for await (const chunk of file.pipe(unpacked)) {
      size += chunk.length
      if (size > MAX_BYTES) throw new Error('云端 IP 解压大小超限')
      read(decoder.decode(chunk, { stream: true }))
    }
    read(decoder.decode())
    if (rest) onLine(rest)
  } catch (error) {
    throw signal.aborted ? new Error(CLOUD_SYNC_CANCELED) : error
  } finally {
    file.destroy()
  }
}

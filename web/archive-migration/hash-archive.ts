/*
 * Gets the SHA-256 of an archive from a worker started for that one file. The first outcome
 * settles the promise: a digest, an error, the time limit or the caller's abort. Whichever it is,
 * the worker is then ended.
 */
import { asRecord, asText, trimmedText } from '@shared/values'

const HASH_TIMEOUT_MS = 60_000

/**
 * Only 64 lowercase hex digits pass, the form in which the worker writes them.
 */
export const isSha256 = (value: unknown): value is string => /^[\da-f]{64}$/.test(asText(value))

const reasonOf = ({ reason }: AbortSignal) =>
  reason instanceof Error ? reason : new DOMException('操作已取消', 'AbortError')

function startWorker(): Worker {
  if (typeof Worker === 'undefined')
    throw new Error('当前浏览器无法安全校验归档内容，未发送导入请求。请使用支持 Worker 的浏览器。')
  try {
    return new Worker(new URL('./archiveHash.worker.ts', import.meta.url), { type: 'module' })
  } catch {
    throw new Error('无法启动归档校验 Worker，未发送导入请求。')
  }
}

/** The digest of the whole file, made beside the page so that this can go on. */
export async function hashArchiveFile(file: File, signal: AbortSignal): Promise<string> {
  // A signal that has already aborted fires no further event, so the listener below would miss it.
  if (signal.aborted) throw reasonOf(signal)
  const worker = startWorker()
  // Aborted once the outcome is known. That clears the timer and takes the listener off the
  // caller's signal, which may outlive this call.
  const settled = new AbortController()
  const listening = { signal: settled.signal }
  try {
    return await new Promise<string>((resolve, reject) => {
      const fail = (text: string) => () => reject(new Error(text))
      const timer = setTimeout(fail('归档内容校验超时，未发送导入请求。'), HASH_TIMEOUT_MS)
      settled.signal.addEventListener('abort', () => clearTimeout(timer))
      signal.addEventListener('abort', () => reject(reasonOf(signal)), listening)
      worker.addEventListener('error', fail('归档校验 Worker 执行失败，未发送导入请求。'))
      worker.addEventListener('messageerror', fail('无法读取归档校验结果，未发送导入请求。'))
      worker.addEventListener('message', ({ data }) => {
        const { sha256, error } = asRecord(data)
        if (isSha256(sha256)) resolve(sha256)
        else reject(new Error(trimmedText(error) || '归档校验 Worker 未返回有效结果。'))
      })
      try {
        worker.postMessage(file)
      } catch {
        reject(new Error('无法将归档交给校验 Worker，未发送导入请求。'))
      }
    })
  } finally {
    settled.abort()
    worker.terminate()
  }
}

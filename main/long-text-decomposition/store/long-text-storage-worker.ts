// The one connection to the job database. Requests run one at a time in the order of their arrival, also while one
// of them waits for a lock.
import { parentPort, workerData } from 'node:worker_threads'
import { asRecord } from '@shared/values'
import { runWithSqliteBusyRetry } from '../../support/sqlite'
import { serveWorker } from '../../support/workers'
import { openLongTextStore } from '.'

const { dbPath } = asRecord(workerData)
if (!parentPort || typeof dbPath !== 'string') throw new Error('缺少长文存储 Worker 参数')

/** When it fails, every request answers that failure. */
const opened = runWithSqliteBusyRetry(() => openLongTextStore(dbPath))
let queue: Promise<unknown> = opened.catch(() => {})
let isClosing = false

async function perform(method: string, input: unknown): Promise<unknown> {
  const { close, ...operations } = await opened
  if (method === '__close') {
    close()
    setImmediate(() => parentPort?.close())
    return null
  }
  const operation = Object.hasOwn(operations, method) ? asRecord(operations)[method] : undefined
  if (typeof operation !== 'function') throw new Error('存储方法不在白名单')
  return runWithSqliteBusyRetry(() => operation(input))
}

function enqueue(method: string, input: unknown): Promise<unknown> {
  if (isClosing) return new Promise(() => {})
  isClosing = method === '__close'
  const answer = queue.then(() => perform(method, input))
  queue = answer.catch(() => {})
  return answer
}

serveWorker(new Proxy({}, { get: (_, method) => (input: unknown) => enqueue(String(method), input) }))

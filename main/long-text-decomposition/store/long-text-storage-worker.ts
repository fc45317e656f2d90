// The one connection to the job database. Requests run one at a time in the order of their arrival, also while one
// of them waits for a lock.
import { parentPort, workerData } from 'node:worker_threads'
import { asRecord } from '@shared/values'
import { keepOpen } from '../../support/kept-database'
import { runWithSqliteBusyRetry } from '../../support/sqlite'
import { serveWorker } from '../../support/workers'
import { openLongTextStore } from '.'

const { dbPath } = asRecord(workerData)
if (!parentPort || typeof dbPath !== 'string') throw new Error('缺少长文存储 Worker 参数')

const jobs = keepOpen(dbPath, () => openLongTextStore(dbPath))
let queue: Promise<unknown> = Promise.resolve()
let isClosing = false

async function perform(method: string, input: unknown): Promise<unknown> {
  if (method === '__close') {
    jobs.close()
    setImmediate(() => parentPort?.close())
    return null
  }
  return runWithSqliteBusyRetry(() =>
    jobs.use(({ close, ...operations }) => {
      const operation = Object.hasOwn(operations, method) ? asRecord(operations)[method] : undefined
      if (typeof operation !== 'function') throw new Error('存储方法不在白名单')
      return operation(input)
    }),
  )
}

function enqueue(method: string, input: unknown): Promise<unknown> {
  if (isClosing) return new Promise(() => {})
  isClosing = method === '__close'
  const answer = queue.then(() => perform(method, input))
  queue = answer.catch(() => {})
  return answer
}

serveWorker(new Proxy({}, { get: (_, method) => (input: unknown) => enqueue(String(method), input) }))

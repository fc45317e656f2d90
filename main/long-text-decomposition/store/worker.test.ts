import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { temporaryDirectory } from '../../support/testing'
import { createWorkerClient, startWorker } from '../../support/workers'
import type { LongTextStorageWorkerApi } from './api'
import { PLAIN_JOB } from './testing'

function connect(dbPath: string) {
  const client = createWorkerClient<LongTextStorageWorkerApi & { close(): void }>(() =>
    startWorker('long-text-decomposition/store/long-text-storage-worker', { workerData: { dbPath } }),
  )
  onTestFinished(client.stop)
  return client
}

it('answers requests in the order of their arrival, and none after the close', async () => {
  const { call } = connect(join(temporaryDirectory(), 'jobs.sqlite'))
  const list = () => call('listJobs', { projectId: 'p1' })
  const answers = await Promise.allSettled([
    call('createJob', PLAIN_JOB),
    call('close'),
    list(),
    call('__close'),
    list(),
  ])
  expect(answers).toMatchObject([
    { value: { status: 'queued', revision: 1 } },
    { reason: { message: '存储方法不在白名单' } },
    { value: { items: [{ title: '长文拆解' }] } },
    { value: null },
    { reason: { code: 'WORKER_EXITED' } },
  ])
})

it('answers every request with the failure of a damaged database', async () => {
  const dbPath = join(temporaryDirectory(), 'jobs.sqlite')
  writeFileSync(dbPath, '不是数据库'.repeat(100))
  const { call } = connect(dbPath)
  await expect(call('listJobs', { projectId: 'p1' })).rejects.toMatchObject({ code: 'SQLITE_NOTADB' })
  expect(await call('__close')).toBeNull()
})

import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { LONG_TEXT_DATABASE_NAME } from '@shared/long-text-decomposition/vocabulary'
import { aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { waitUntilGone } from './harness/host-process'
import { askLongText, jobAtRest, longTextProcessIds, startAssetJob } from './harness/long-text'

const READING = 'long-text-asset-reading'
/** Two blocks: four chapters and one. */
const TEXTS = ['一', '二', '三', '四', '五'].map((day) => `渡口的第${day}天，船夫撑篙而来。`)

const isReading = ({ taskType }: { taskType: string }) => taskType === READING
const dataFolder = (studio: Studio) => join(studio.userDataDir, 'data')

test('a job survives the end of the host and of its own process, and pays twice only when asked', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { cloud } = studio
  expect((await askLongText(studio, { operation: 'list', projectId: 'p1' })).items).toEqual([])
  expect(longTextProcessIds(studio)).toEqual([])
  expect(existsSync(join(dataFolder(studio), LONG_TEXT_DATABASE_NAME))).toBe(false)

  cloud.fault({ taskType: READING, stall: 'body' })
  const { access, chapters } = await startAssetJob(studio, TEXTS)
  const blocks = async () =>
    (await askLongText(studio, { operation: 'units', ...access })).items.filter(({ input }) => input?.tansyBlock)
  await cloud.waitForRequest(isReading, 2)
  await expect.poll(async () => (await blocks()).some(({ status }) => status === 'done')).toBe(true)
  const [utility] = longTextProcessIds(studio)
  await studio.killHost()
  await waitUntilGone(utility!)

  await studio.start()
  expect((await askLongText(studio, { operation: 'list', projectId: 'p1' })).items).toMatchObject([
    { status: 'paused' },
  ])
  await askLongText(studio, { operation: 'resume', ...access, chapters })
  expect((await jobAtRest(studio, access)).error).toBe('存在失败或请求状态不明的单元，请检查后重试失败项')
  const unitId = (await blocks()).find(({ status }) => status === 'submission_unknown')!.id
  const retry = { operation: 'retry', ...access, chapters, unitId } as const
  await expect(askLongText(studio, retry)).rejects.toThrow()
  expect(cloud.requestsTo(isReading)).toHaveLength(2)

  cloud.fault({ taskType: 'long-text-coordinator', stall: 'body' })
  const sent = cloud.requests.length
  await askLongText(studio, { ...retry, retryUnknown: true })
  const stalled = await cloud.waitForRequest(
    (request) => request.taskType === 'long-text-coordinator' && cloud.requests.indexOf(request) >= sent,
  )
  process.kill(longTextProcessIds(studio)[0]!, 'SIGKILL')
  await stalled.ended
  expect((await jobAtRest(studio, access)).status).toBe('paused')
  await askLongText(studio, { operation: 'resume', ...access, chapters })
  expect((await jobAtRest(studio, access)).status).toBe('awaiting_review')
  expect(cloud.requestsTo(isReading)).toHaveLength(3)
})

test('a deleted project leaves nothing of its job, and a damaged job database holds nobody up', async () => {
  const studio = await openStudio({ workspace: aPayload({}, { projects: [aProject(), aProject({ id: 'p2' })] }) })
  const { cloud } = studio
  cloud.fault({ taskType: READING, stall: 'body', times: 2 })
  await startAssetJob(studio, TEXTS, 'p2')
  await cloud.waitForRequest(isReading, 2)
  const modelRequests = () => cloud.requestsTo(({ taskType }) => taskType.startsWith('long-text-'))
  const sent = modelRequests()
  expect(await studio.call('deleteLocalProject', { projectId: 'p2' })).toMatchObject({ success: true })
  await Promise.all(sent.map(({ ended }) => ended))
  await studio.call('logoutDuskmere', undefined)
  expect(longTextProcessIds(studio)).toEqual([])
  expect(modelRequests()).toEqual(sent)
  for (const name of readdirSync(dataFolder(studio)).filter((file) => file.startsWith(LONG_TEXT_DATABASE_NAME))) {
    expect(readFileSync(join(dataFolder(studio), name)).includes('船夫撑篙而来')).toBe(false)
  }

  writeFileSync(join(dataFolder(studio), LONG_TEXT_DATABASE_NAME), '损坏'.repeat(4096))
  for (const leave of [() => studio.call('logoutDuskmere', undefined), () => studio.quit()]) {
    await studio.signIn()
    await expect(askLongText(studio, { operation: 'list', projectId: 'p1' })).rejects.toThrow('长文任务数据库已损坏')
    await leave()
  }
})

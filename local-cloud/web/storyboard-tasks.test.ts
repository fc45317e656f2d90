import { cpSync, renameSync } from 'node:fs'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import type { StoryboardOverview, StoryboardTask } from '@shared/storyboard-tasks/types'
import { waitFor } from '@tests/waits'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { Account } from '../state'
import { openSyncDatabase } from '../sync/database'
import type { WebBackend, WebRequest } from './backend'
import { storyboardRoutes } from './storyboard-tasks'

const MODEL = 'line::m'
const EPISODE = { projectId: 'p1', chapterId: 'c1' }
const ids = { a: '11111111-1111-4111-8111-111111111111', b: '22222222-2222-4222-8222-222222222222' }

/** The routes before a host that finishes no storyboard before `made` does. */
function openBackend(db = openDatabase(':memory:'), made = new Promise<object>(() => {})) {
  const asked: string[] = []
  const answers: Record<string, object> = {
    readChapterFromDb: { result: { id: 'c1', title: '一', content: '<p>雨停了</p>' } },
    scanProjectSkills: { skills: [{ id: AUTO_STORYBOARD_SKILL_ID, name: '分镜', version: '1.16.0', enabled: true }] },
    fetchDuskmereModels: { result: { models: [{ value: MODEL, label: '模型' }] } },
  }
  const hosts = {
    follow: () => () => {},
    of: async () => ({
      async call({ member }: { member: string }) {
        asked.push(member)
        const answer = member === 'makeEpisodeStoryboard' ? { result: await made } : answers[member]
        return { json: [Buffer.from(JSON.stringify({ success: true, ...answer }))] }
      },
    }),
  }
  const backend = { db, projectEnds: [], hosts } as unknown as WebBackend
  const [read, write] = storyboardRoutes(backend)

  async function run<Result>(route: typeof read, request: Partial<WebRequest>): Promise<Result> {
    const json = vi.fn()
    await route?.handle({ account: { id: 'a1' } as Account, answer: { json }, ...request } as unknown as WebRequest)
    return json.mock.lastCall?.[0].result
  }
  const list = () =>
    run<StoryboardOverview>(read, { request: { query: new URLSearchParams(EPISODE) } } as unknown as WebRequest)
  const mutate = (fields: object) => run<StoryboardTask>(write, { fields: { ...EPISODE, ...fields } })

  async function start(operationId: string, changes: object = {}) {
    const { chapter, skill } = await list()
    const options = { duration: 15, segments: 5, source: 'novel', performance: 'native', aspect: '9:16' }
    const seen = { revision: chapter?.revision, skillVersion: skill?.version, images: [] }
    const mutation = {
      action: 'start',
      ...seen,
      model: MODEL,
      options,
      operationId,
    }
    return mutate({ ...mutation, ...changes })
  }
  return { asked, list, mutate, start }
}

it('starts a storyboard once, however often it is asked to, and none of a text that has changed', async () => {
  const { asked, list, mutate, start } = openBackend()
  await expect(start(ids.a, { revision: 1 })).rejects.toMatchObject({ status: 409 })
  const [first, second] = await Promise.all([start(ids.a), start(ids.a)])
  expect(second).toEqual(first)
  await expect(start(ids.b)).rejects.toMatchObject({ status: 409 })
  await waitFor(() => expect(asked).toContain('makeEpisodeStoryboard'))
  expect(asked.filter((member) => member === 'makeEpisodeStoryboard')).toHaveLength(1)

  const canceled = await mutate({ action: 'cancel', taskId: first.id, operationId: ids.b })
  expect(canceled).toMatchObject({ id: first.id, status: 'canceled', retryable: true, lastOperationId: ids.b })
  expect(asked.at(-1)).toBe('cancelAiTask')
  expect((await list()).tasks).toEqual([canceled])
})

it.skipIf(process.platform === 'win32')('keeps a storyboard that is made while the data disk is away', async () => {
  const dataDir = temporaryDirectory()
  const db = openSyncDatabase(dataDir)
  onTestFinished(() => void db.close())
  const made = deferred<object>()
  const { asked, list, start } = openBackend(db, made.promise)
  await start(ids.a)
  await waitFor(() => expect(asked).toContain('makeEpisodeStoryboard'))

  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  renameSync(dataDir, `${dataDir}-away`)
  made.resolve({ documentId: 'd1', content: '雨停了' })
  await vi.advanceTimersByTimeAsync(5000)
  cpSync(`${dataDir}-away`, dataDir, { recursive: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect((await list()).tasks).toMatchObject([{ id: ids.a, status: 'succeeded', documentId: 'd1' }])
})

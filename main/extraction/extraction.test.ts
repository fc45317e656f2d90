// What the scenarios cannot bring about on cue: a database that fails, and a step that fails three times.
import { AiTaskError } from '@main/ai/runner/task-run'
import { assertSamePayer } from '@main/cloud/payer'
import { openDatabase } from '@main/support/sqlite'
import { ensureExtractionRunSchema } from '@main/workspace/schema/26-extraction-runs'
import { ensureDeletedLocalProjectsSchema } from '@main/workspace/tombstones'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { deferred } from '@shared/async/waits'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import type { PublicSession } from '@shared/cloud/types'
import type { AssetExtractionInput, AssetExtractionView } from '@shared/extraction/view'
import type { AiRunMeta } from '@shared/knowledge/types'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createAssetExtractionService, type Generate } from './service'
import { createAssetExtractionStore } from './store'

const chapters = [{ id: 'c1', title: '渡口', text: '林晚上了船。' }]
const input: AssetExtractionInput = { projectId: 'p1', assetType: 'props', mode: 'full', chapters, context: {} }
const FAIL_SAVES = `CREATE TRIGGER fail BEFORE UPDATE ON asset_extraction_runs BEGIN SELECT RAISE(ABORT, '磁盘已满'); END`

function openStore() {
  const db = openDatabase(':memory:')
  onTestFinished(() => void db.close())
  ensureExtractionRunSchema(db)
  ensureDeletedLocalProjectsSchema(db)
  return { db, store: createAssetExtractionStore((work) => work(db)) }
}

/** Runs to the first view that is not running. */
async function runWith(
  { store }: ReturnType<typeof openStore>,
  generate: Generate,
  onView = (_view: AssetExtractionView) => {},
) {
  const stopped = deferred<AssetExtractionView>()
  const service = createAssetExtractionService({
    call: (name, ...args) => Reflect.apply(store[name], store, args),
    emit(view) {
      onView(view)
      if (view.status !== 'running') stopped.resolve(view)
    },
    wait: async () => {},
  })
  await service.command(input, { operation: 'start', input }, generate)
  return stopped.promise
}

it('keeps a refusal, forgets a save that failed, and brings no deleted project back', async () => {
  const { db, store } = openStore()
  await store.start(input)
  await expect(store.resume('p1', 'props', [])).rejects.toThrow('正文版本或章节顺序已变化')
  db.exec(FAIL_SAVES)
  await expect(store.resume('p1', 'props', chapters)).rejects.toThrow('磁盘已满')
  expect(await store.get('p1', 'props')).toMatchObject({ blocked: true, revision: 2 })

  db.exec("INSERT INTO deleted_local_projects VALUES ('p2', '')")
  await expect(store.start({ ...input, projectId: 'p2' })).rejects.toThrow('项目已删除')
})

it('tries a step three times, then pauses on it', async () => {
  const generate = vi.fn<Generate>().mockRejectedValue(new Error('网络中断'))
  expect(await runWith(openStore(), generate)).toMatchObject({ status: 'paused', error: '网络中断', failed: 1 })
  expect(generate).toHaveBeenCalledTimes(3)
})

it('waits for a line that takes nothing on, and goes on with the same step', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const upAt = Date.now() + 30 * 60_000
  const told: string[] = []
  const generate = vi.fn<Generate>(async () => {
    if (Date.now() < upAt) throw Object.assign(new Error('写作模型请求失败'), { status: 503 })
    return { props: [] }
  })
  const run = runWith(openStore(), generate, ({ description }) => told.push(description))
  await vi.advanceTimersByTimeAsync(40 * 60_000)
  expect(await run).toMatchObject({ status: 'completed', failed: 0 })
  expect(told).toContain(`${LINE_DOWN}：写作模型请求失败`)
})

it('pauses rather than paying again and again for a step whose first answer was paid for', async () => {
  const refused = Object.assign(new Error('写作模型请求失败'), { status: 503 })
  const meta = { usage: { totalTokens: 900 }, error: '写作模型请求失败' } as AiRunMeta
  const generate = vi.fn<Generate>().mockRejectedValue(new AiTaskError(refused, meta))
  expect(await runWith(openStore(), generate)).toMatchObject({ status: 'paused', failed: 1 })
})

it('counts nothing as failed that another account would have paid for', async () => {
  const orderAs = (id: string) => assertSamePayer({ user: { id } } as PublicSession)
  const run = runWith(openStore(), async () => {
    orderAs('u1')
    orderAs('u2')
    return { props: [] }
  })
  expect(await run).toMatchObject({ status: 'paused', error: PAYER_CHANGED, failed: 0 })
})

it('says so when not even the pause can be saved', async () => {
  const opened = openStore()
  const view = await runWith(opened, async () => {
    opened.db.exec(FAIL_SAVES)
    return { props: [] }
  })
  expect(view).toMatchObject({ revision: -1, error: '进度保存失败：磁盘已满。请重试读取已保存进度。' })
})

it('waits for a disk that is full, says so from the first step on, and pays for no step twice', async () => {
  const opened = openStore()
  const isFull = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  for (const method of ['next', 'accept'] as const) vi.spyOn(opened.store, method).mockRejectedValueOnce(isFull)
  const generate = vi.fn<Generate>(async () => ({ props: [] }))
  const descriptions: string[] = []
  expect(await runWith(opened, generate, ({ description }) => descriptions.push(description))).toMatchObject({
    status: 'completed',
  })
  expect(descriptions.filter((text) => text.includes('磁盘可用空间不足'))).toHaveLength(2)
  expect(generate).toHaveBeenCalledTimes(1)
})

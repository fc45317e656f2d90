import { EventEmitter } from 'node:events'
import type { Worker } from 'node:worker_threads'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import type { WorkspaceMutation } from '@shared/mutations/types'
import { aChapter, aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { aMutation, openSeededWorkspace } from '../testing'
import { applyWorkspaceMutationBatch } from './apply-batch'
import { startPersistenceWorker, WorkspaceMutationWorkerClient } from './client'
import type { BatchRequest } from './protocol'

const book = () =>
  aPayload({ chapters: [aChapter({ content: '<p>一</p>' }), aChapter({ id: 'c2', content: '<p>二</p>' })] })

describe('a batch', () => {
  it.each([
    ['before it has committed', false],
    ['after it has committed', true],
  ])('is saved once when the worker ends %s', async (_, commits) => {
    let started = 0
    function startWorker(dbPath: string) {
      const worker = startPersistenceWorker(dbPath)
      if (started++ > 0) return worker
      const emit = worker.emit.bind(worker)
      if (!commits) worker.postMessage = () => void worker.terminate()
      else
        worker.emit = (event: string | symbol, message?: unknown) =>
          event === 'message' && asRecord(message).receipt ? !worker.terminate() : emit(event, message)
      return worker
    }
    const { store, channels, stored } = await openSeededWorkspace(book(), { startWorker })
    const mutation = aMutation('c1', { content: '<p>新的一段</p>' })
    const receipt = { durableSequence: 1, acknowledgedMutationIds: [mutation.mutationId] }
    expect(await channels.invoke('mutateWorkspaceBatch', { mutations: [mutation] })).toEqual({ success: true, receipt })
    expect(started).toBe(2)
    expect(channels.events('onWorkspaceMutation')).toEqual([{ mutations: [mutation], receipt }])
    expect((await store.ensureWorkspaceDb()).prepare('SELECT * FROM workspace_mutation_log').all()).toHaveLength(1)
    expect((await stored()).workspaces.p1?.chapters[0]?.content).toBe('<p>新的一段</p>')
    expect(store.getLatestWorkspaceSnapshot()?.projects[0]?.wordCount).toBe('5 字')
  })

  it('is written at quit even when the worker hangs', async () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    const startWorker = () => Object.assign(new EventEmitter(), { terminate() {} }) as unknown as Worker
    const { store, channels, load, stored } = await openSeededWorkspace(book(), { startWorker })
    await channels.invoke('publishWorkspaceSync', await load())
    const answer = channels.invoke('mutateWorkspaceBatch', {
      mutations: [aMutation('c1', { content: '<p>最后一段</p>' })],
    })
    await store.flushWorkspaceOnQuit()
    expect(await answer).toMatchObject({ success: false })
    expect((await stored()).workspaces.p1?.chapters[0]?.content).toBe('<p>最后一段</p>')
    logged.mockRestore()
  })

  it.each([
    [aMutation('c1', { content: '<p></p>' }), '拒绝清空已有剧本正文：c1'],
    [aMutation('c9', { title: '无' }), '章节不存在或不属于当前项目：c9'],
  ])('is refused whole for %#, and its sound part can follow alone', async (refused, error) => {
    const { channels, stored } = await openSeededWorkspace(book())
    const bodies = async () => (await stored()).workspaces.p1?.chapters.map(({ content }) => content)
    const sound = aMutation('c2', { content: '<p>新二</p>' })
    expect(await channels.invoke('mutateWorkspaceBatch', { mutations: [sound, refused] })).toEqual({
      success: false,
      error,
    })
    expect(await bodies()).toEqual(['<p>一</p>', '<p>二</p>'])
    await channels.invoke('mutateWorkspaceBatch', { mutations: [sound] })
    expect(await bodies()).toEqual(['<p>一</p>', '<p>新二</p>'])
  })

  it('does not apply a repeat over newer text, and keeps both copies of the overrides in step', async () => {
    const { store, stored } = await openSeededWorkspace(book())
    const db = await store.ensureWorkspaceDb()
    const overrides = normalizeChapterAssetAssociationOverrides({ includedCharacterIds: ['a'] })
    const first = aMutation('c1', { content: '旧', assetAssociationOverrides: overrides })
    const association: WorkspaceMutation = {
      ...aMutation('c2', {}),
      entityType: 'chapter_asset_association',
      payload: { chapterId: 'c2', overrides, updatedAt: '' },
    }
    applyWorkspaceMutationBatch(db, [first, association, aMutation('c1', { content: '新' })])
    expect(applyWorkspaceMutationBatch(db, [first]).durableSequence).toBe(1)
    expect((await stored()).workspaces.p1?.chapters).toMatchObject([
      { content: '新', assetAssociationOverrides: overrides },
      { assetAssociationOverrides: overrides },
    ])
  })
})

describe('the client', () => {
  /** A client whose workers do what `behave` says, and the batches that they were sent. */
  function clientWith(behave: {
    start?(worker: EventEmitter): void
    receive?(worker: EventEmitter, count: number): boolean
  }) {
    const batches: string[][] = []
    const client = new WorkspaceMutationWorkerClient(() => {
      const worker = new EventEmitter()
      const postMessage = ({ id, mutations }: BatchRequest) => {
        const durableSequence = batches.push(mutations.map(({ entityId }) => entityId))
        setImmediate(
          () =>
            behave.receive?.(worker, durableSequence) ||
            worker.emit('message', { id, success: true, receipt: { durableSequence } }),
        )
      }
      setImmediate(() => (behave.start ? behave.start(worker) : worker.emit('message', { type: 'ready' })))
      return Object.assign(worker, { postMessage, terminate: vi.fn() }) as unknown as Worker
    })
    return { client, batches }
  }
  const batchOf = (size: number, projectId?: string) =>
    Array.from({ length: size }, (_, n) => aMutation(`c${n}`, { title: '题' }, projectId))

  it('joins the batches of a project up to the limit, and answers each with its own ids', async () => {
    const { client, batches } = clientWith({})
    const requests = [batchOf(1), batchOf(499), batchOf(2), batchOf(3, 'p2')]
    const receipts = Promise.all(requests.map((mutations) => client.mutate(mutations)))
    await client.close()
    expect(batches.map(({ length }) => length)).toEqual([500, 3, 2])
    expect((await receipts).map((receipt) => receipt.acknowledgedMutationIds)).toEqual(
      requests.map((batch) => batch.map(({ mutationId }) => mutationId)),
    )
    await expect(client.mutate(batchOf(1))).rejects.toThrow('增量保存 Worker 已停止')
  })

  it('sends a lost batch again before what came after it', async () => {
    const { client, batches } = clientWith({
      receive(worker, count) {
        if (count === 1) void client.mutate([aMutation('later', { title: '题' })])
        return count === 1 && worker.emit('exit')
      },
    })
    await client.mutate([aMutation('earlier', { title: '题' })])
    expect(batches).toEqual([['earlier'], ['earlier', 'later']])
  })

  it.each<[Parameters<typeof clientWith>[0], string, number]>([
    [{ receive: (worker) => worker.emit('exit') }, '增量保存 Worker 连续异常，数据仍保留在页面中，请重试保存', 4],
    [
      { start: (worker) => worker.emit('error', new Error('坏了')) && worker.emit('exit') },
      '增量保存 Worker 无法启动，数据仍保留在页面中，请重试保存：坏了',
      0,
    ],
    [
      { start: (worker) => worker.emit('message', { type: 'startup-error', error: '坏了' }) },
      '增量保存暂时不可用，数据仍保留在页面中，请重试保存：坏了',
      0,
    ],
  ])('gives up on a worker that keeps failing: %#', async (behave, message, sent) => {
    const { client, batches } = clientWith(behave)
    await expect(client.mutate(batchOf(1))).rejects.toThrow(message)
    expect(batches).toHaveLength(sent)
    await client.flush()
  })
})

it('forgets old mutations of chapters after the start, but none that a job could repeat', async () => {
  const { store, load } = await openSeededWorkspace(book())
  const db = await store.ensureWorkspaceDb()
  const add = db.prepare(`INSERT INTO workspace_mutation_log
    (mutation_id, project_id, entity_type, entity_id, created_at, durable_at) VALUES (?, 'p1', ?, 'c1', '', ?)`)
  const [old, recent] = [40, 20].map((days) => new Date(Date.now() - days * 86_400_000).toISOString())
  for (let index = 0; index < 1500; index++) add.run(`typed-${index}`, 'chapter', old)
  for (const type of ['character', 'chapter_asset_association']) add.run(`old-${type}`, type, old)
  add.run('recent', 'chapter', recent)
  const known = () => db.prepare('SELECT mutation_id FROM workspace_mutation_log').pluck().all()

  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await load()
  expect(known()).toHaveLength(1503)
  await vi.advanceTimersByTimeAsync(120_000)
  expect(known()).toEqual(['old-character', 'recent'])
})

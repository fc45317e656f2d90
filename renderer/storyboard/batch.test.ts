import { describeOpenBatches } from '@renderer/ai/open-batches'
import { startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import { aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { waitUntil } from '@tests/waits'
import { beforeEach, expect, test, vi } from 'vitest'
import { runScriptSplitBatch, type ScriptSplitBatchChoices } from './batch'
import { runScriptSplit } from './split/run'

vi.mock('./split/run')
const split = vi.mocked(runScriptSplit)
const message = { success: vi.fn(), warning: vi.fn(), error: vi.fn() }
beforeEach(() => void vi.resetAllMocks())

const AUTOMATIC = { id: 'director-storyboard-short-drama', name: '分镜', version: '1.16.0', scope: 'cloud' as const }
const OTHER = { ...AUTOMATIC, id: 'other' }

async function openDrama(...texts: string[]) {
  const chapters = texts.map((text, index) => ({ id: `c${index + 1}`, content: text && `<p>${text}</p>` }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store, host } = await startStore(aPayload({ chapters }, { projects, selectedProjectId: 'p1' }))
  const start = (ids: string[], skill = OTHER, concurrency?: number, choices: ScriptSplitBatchChoices = {}) =>
    runScriptSplitBatch(store, message, {
      ...choices,
      chapters: ids.map((id) => ({ id, title: id })),
      skill,
      modelKey: 'm1',
      concurrency,
    })
  return { store, host, start }
}

function lastWarning() {
  const [text] = message.warning.mock.lastCall ?? []
  return typeof text === 'function' ? text() : text
}
const splitIds = () => split.mock.calls.map(([{ id }]) => id)

test('storyboards are made in the order of the book, one at a time; failures and blanks are counted', async () => {
  const { store, start } = await openDrama('一', '二', '三', '')
  let running = 0
  split.mockImplementation(async ({ id }, _skill, _model, { onError } = {}) => {
    expect(++running).toBe(1)
    await store.flushChapterMutations()
    running--
    if (id !== 'c2') return aParallelDocument()
    onError?.(new Error('线路中断'))
    return null
  })
  const summary = await start(['c3', 'c1', 'c2', 'c4', 'c1'], AUTOMATIC, 5)
  expect(splitIds()).toEqual(['c1', 'c2', 'c3'])
  expect(summary).toMatchObject({ total: 4, success: 2, skipped: 1, errors: [{ chapterId: 'c2', error: '线路中断' }] })
  expect(message.warning).toHaveBeenCalledWith(
    '批量拆分完成：成功 2 集，失败 1 集，跳过 1 集。失败集已保留最后成功检查点。',
  )
  expect(lastWarning()).toBe('“c2”未完成：线路中断')
})

test('the author reads which of many episodes are missing', async () => {
  const { start } = await openDrama(...'一二三四五六七八')
  split.mockImplementation(async ({ id }, _skill, _model, { onError } = {}) => {
    if (id === 'c1' || id === 'c6') return aParallelDocument()
    onError?.(new Error(id === 'c8' ? '余额不足' : `断线；已收到的 ${id.slice(1)} 字已保存到“稿”`))
    return null
  })
  await start(['c1', 'c2', 'c3', 'c4', 'c5', 'c6', 'c7', 'c8'])
  const text = '“c2”至“c5”、“c7”未完成：断线；已收到的正文已保存到“稿”\n“c8”未完成：余额不足'
  expect(lastWarning()).toBe(text)
})

test('after a cancel no episode begins, not even one whose text is being read', async () => {
  const { store, host, start } = await openDrama('一', '二', '三')
  const reading = deferred()
  const read = host.api.readChapterFromDb.getMockImplementation()!
  host.api.readChapterFromDb.mockImplementation(async (address) => {
    if (address.chapterId === 'c2') await reading.promise
    return read(address)
  })
  split.mockResolvedValue(aParallelDocument())
  const batch = start(['c1', 'c2', 'c3'], OTHER, 1)
  await waitUntil(() => host.api.readChapterFromDb.mock.lastCall?.[0].chapterId === 'c2')
  expect(describeOpenBatches(store)).toBe('“批量拆分剧本”还有 2 项没有完成，关闭后剩下的不再生成。')
  store.cancelAiTask(store.runningAiTasks[0]?.key ?? '')
  reading.resolve()
  expect(await batch).toMatchObject({ success: 1, failed: 0, skipped: 0, canceled: true })
  expect(splitIds()).toEqual(['c1'])
})

test('what stands above the first episode is ordered by no batch', async () => {
  const chapters = ['第1集：导入前置正文', '第1集', '第2集'].map((title, at) => ({
    ...{ id: `c${at + 1}`, title },
    content: at ? '<p>1-1 渡口 夜 外</p><p>林晚：走。</p>' : '<p>林晚最后回到渡口。</p>',
  }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters }, { projects, selectedProjectId: 'p1' }))
  split.mockResolvedValue(aParallelDocument())
  const summary = await runScriptSplitBatch(store, message, { chapters, skill: OTHER, modelKey: 'm1' })
  expect(splitIds()).toEqual(['c2', 'c3'])
  expect(summary).toMatchObject({ success: 2, skipped: 1 })
})

test('what was to be made anew when its batch was stopped is made by the next one', async () => {
  const texts = { c1: '一', c2: '二', c3: '三' }
  const { store, start } = await openDrama(...Object.values(texts))
  split.mockImplementation(async ({ id }) => {
    const order = { skillId: OTHER.id, skillVersion: OTHER.version, modelKey: 'm1' }
    const sourceText = texts[id as keyof typeof texts]
    const updatedAt = new Date(2026, 0, split.mock.calls.length).toISOString()
    const document = aParallelDocument({ id: `of-${id}`, chapterId: id, ...order, sourceText, updatedAt })
    store.upsertChapterParallelDocument('p1', document)
    if (split.mock.calls.length === 4) store.cancelAiTask(store.runningAiTasks[0]?.key ?? '')
    return document
  })
  const all = Object.keys(texts)
  await start(all, OTHER, 1)
  await start(all, OTHER, 1, { skipsMade: true })
  expect(splitIds()).toEqual(all)
  await start(all, OTHER, 1)
  await start(all, OTHER, 1, { skipsMade: true })
  expect(splitIds()).toEqual([...all, ...all])
})

test('whoever stops a batch with other settings and goes back to his own pays for nothing again', async () => {
  const { store, start } = await openDrama('一', '二', '三')
  split.mockImplementation(async ({ id }, _skill, _model, { userPrompt = '' } = {}) => {
    const order = { skillId: OTHER.id, skillVersion: OTHER.version, modelKey: 'm1', storyboardUserPrompt: userPrompt }
    const sourceText = { c1: '一', c2: '二', c3: '三' }[id]
    if (userPrompt) store.cancelAiTask(store.runningAiTasks[0]?.key ?? '')
    else store.upsertChapterParallelDocument('p1', aParallelDocument({ id, chapterId: id, ...order, sourceText }))
    return userPrompt ? null : aParallelDocument()
  })
  await start(['c1', 'c2'], OTHER, 1)
  await start(['c1', 'c2'], OTHER, 1, { userPrompt: '多用特写', skipsMade: true })
  await start(['c1', 'c2', 'c3'], OTHER, 1, { skipsMade: true })
  expect(splitIds()).toEqual(['c1', 'c2', 'c1', 'c3'])
})

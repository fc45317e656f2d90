import { isBecomingDirectorScript } from '@renderer/store/director-script-runs'
import { startStore } from '@renderer/testing/store-fixture'
import type { AiStreamEventBody, AiTaskPayload } from '@shared/ai/types'
import type { AiRunRecord } from '@shared/knowledge/types'
import { aPayload, aProject } from '@shared/testing/builders'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { waitUntil } from '@tests/waits'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { convertToDirectorScript } from './director-script'
import { runDirectorScriptBatch } from './director-script-batch'
import { normalizeDirectorScriptText } from './director-script-text'
import { findDirectorScripts } from './made'

/** Nothing leaves the stream open. */
type Reply = AiStreamEventBody | (() => AiStreamEventBody) | undefined

const done = (content: string, more = {}): AiStreamEventBody => ({
  type: 'done',
  content,
  result: { content, ...more },
  meta: {} as AiRunRecord,
})
const FAILURE: AiStreamEventBody = { type: 'error', error: '上游返回 503' }
const ORDER = { skill: { id: 'director' }, modelKey: 'm1', userPrompt: '求'.repeat(5000) }

// Each conversion looks at the stored text again after a moment.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

async function untilDone<Result>(work: Promise<Result>): Promise<Result> {
  let isDone = false
  const settled = work.finally(() => (isDone = true))
  settled.catch(() => undefined)
  while (!isDone) await vi.advanceTimersByTimeAsync(100)
  return settled
}

/** A short drama with the episodes c1, c2 … of these texts, whose host ends each stream with the next reply. */
async function openDrama(texts: string[], replies: Reply[]) {
  const chapters = texts.map((text, index) => ({
    id: `c${index + 1}`,
    title: `第${index + 1}集`,
    content: text && `<p>${text}</p>`,
  }))
  const projects = [aProject({ projectKind: 'short-drama', projectSkills: [] })]
  const requests: AiTaskPayload[] = []
  const { store, host, bridge } = await startStore(aPayload({ chapters }, { projects, selectedProjectId: 'p1' }), {
    async startAiAgentStream(request) {
      const streamId = `stream-${requests.push(request)}`
      const reply = replies.shift()
      const event = typeof reply === 'function' ? reply() : reply
      if (event) bridge.emit('onAiStreamEvent', { streamId, ...event })
      return { success: true, result: { streamId } }
    },
  })
  const begin = (chapterId: string, signal?: AbortSignal) =>
    convertToDirectorScript(store, { projectId: 'p1', chapterId, ...ORDER }, signal)
  const convert: typeof begin = (chapterId, signal) => untilDone(begin(chapterId, signal))
  return { store, host, requests, begin, convert, stored: (id: string) => host.chapter('p1', id)?.content }
}

test.each([
  ['（推门而入）你怎么来了', '（推门而入）\n\n你怎么来了'],
  ['林晚（压低声音）：走。\n他笑了（苦笑）。', '林晚（压低声音）：走。\n他笑了（苦笑）。'],
  ['△林晚（25岁）推开铁门。', '△林晚（25岁）推开铁门。'],
  ['林晚：（冷笑）你来了？', '林晚：（冷笑）你来了？'],
  ['林晚（低头）OS：他瘦了。', '林晚（低头）OS：他瘦了。'],
  ['1-1 夜 内 林家（二楼）客厅', '1-1 夜 内 林家（二楼）客厅'],
  ['一  \n\n\n\n二 ', '一\n\n二'],
])('reads the reply %j', (reply, text) => expect(normalizeDirectorScriptText(reply)).toBe(text))

test('a reply of endless blanks is read at once', () =>
  expect(normalizeDirectorScriptText(`雾起${' '.repeat(120_000)}。`)).toHaveLength(120_003))

test('an episode is rewritten from its text and the end of the one before, and is locked meanwhile', async () => {
  const drama = await openDrama(
    ['头'.repeat(3800) + '尾'.repeat(1200), '旧稿'],
    [
      () => {
        expect(isBecomingDirectorScript('p1', 'c2')).toBe(true)
        return done('（推门）新稿')
      },
    ],
  )
  expect(await drama.convert('c2')).toMatchObject({ script: '（推门）\n\n新稿' })
  expect(drama.requests[0]).toMatchObject({
    task: 'short-drama-director-script',
    skillExecutionPolicy: { mode: 'required', requiredSkillIds: ['director'] },
    settings: { model: 'm1', modelSelectionMode: 'manual' },
    context: {
      chapterIndex: 2,
      chapterContentSnapshot: '旧稿',
      previousEpisodeEnding: '尾'.repeat(1200),
      userPrompt: '求'.repeat(4000),
      projectSkills: [{ id: 'director', enabled: true }],
    },
  })
  expect(drama.stored('c2')).toBe('<p>（推门）</p><p></p><p>新稿</p>')
  expect(await drama.store.getChapterVersions('c2')).toMatchObject([{ content: '<p>旧稿</p>' }])
  expect(isBecomingDirectorScript('p1', 'c2')).toBe(false)
})

test.each<[string, Reply, string]>([
  ['is cut off', done('写了一半', { truncated: true }), '导演剧本没有写完，正文没有改动，请重试。'],
  ['is empty', done(' '), '导演剧本返回为空。'],
  ['asks back', done('请提供本集的剧本，我再开始转化。'), 'AI 在反问，原正文未覆盖。'],
  ['is a failure', FAILURE, '上游返回 503'],
])('a reply that %s leaves the episode as it was', async (_, reply, reason) => {
  const drama = await openDrama(['旧稿'], [reply])
  await expect(drama.convert('c1')).rejects.toThrow(reason)
  expect(drama.stored('c1')).toBe('<p>旧稿</p>')
  expect(isBecomingDirectorScript('p1', 'c1')).toBe(false)
})

test('a text that was changed meanwhile is not written over', async () => {
  const drama = await openDrama(
    ['旧稿'],
    [
      () => {
        drama.store.updateChapter('c1', { content: '<p>作者改过</p>' })
        return done('新稿')
      },
    ],
  )
  await expect(drama.convert('c1')).rejects.toThrow('导演剧本没有写入')
  expect(drama.stored('c1')).toBe('<p>作者改过</p>')
})

test('a late write of the old text does not undo the script', async () => {
  const drama = await openDrama(['旧稿'], [done('新稿')])
  const conversion = drama.begin('c1')
  while (drama.stored('c1') !== '<p>新稿</p>') await vi.advanceTimersByTimeAsync(1)
  drama.store.updateChapter('c1', { content: '<p>旧稿</p>' })
  await untilDone(conversion)
  expect(drama.stored('c1')).toBe('<p>新稿</p>')
})

const message = { success: vi.fn(), warning: vi.fn() }
const toLines = ({ requests }: { requests: AiTaskPayload[] }) =>
  requests.map(({ context }) => `${context.chapterId}<${context.previousEpisodeEnding}`)

test('an episode counts as converted until its old text is back, or it was to be converted anew', async () => {
  function stopBatch() {
    for (const { key, isBatch } of store.runningAiTasks) if (isBatch) store.cancelAiTask(key)
    return FAILURE
  }
  const answers = [done('新稿一'), done('新稿二'), FAILURE, stopBatch]
  const { store, convert } = await openDrama(['旧稿一', '旧稿二', '旧稿三'], answers)
  for (const id of ['c1', 'c2', 'c3']) await convert(id).catch(() => undefined)
  store.updateChapter('c1', { content: '<p>旧稿一</p>' })
  store.updateChapter('c2', { content: '<p>新稿二，改过。</p>' })
  const found = () =>
    store.chapters
      .filter(({ id, content }) => findDirectorScripts('p1')(id, getPlainTextFromEditorContent(content)))
      .map(({ id }) => id)
  expect(found()).toEqual(['c2'])
  await untilDone(runDirectorScriptBatch(store, message, { ...ORDER, chapters: [{ id: 'c2', title: '' }] }))
  expect(found()).toEqual([])
})

test('a batch converts neighbours one after the other, goes on after a failure, and tells the counts', async () => {
  const drama = await openDrama(['一', '二', '三', '', '五'], [done('新一'), FAILURE, done('新三')])
  const chapters = ['c3', 'c1', 'c2', 'c1', 'c4', 'deleted'].map((id) => ({ id, title: id }))
  const summary = await untilDone(runDirectorScriptBatch(drama.store, message, { ...ORDER, chapters }))
  expect(toLines(drama)).toEqual(['c1<', 'c2<新一', 'c3<二'])
  expect(summary).toMatchObject({ total: 5, success: 2, failed: 1, skipped: 2, errors: [{ chapterId: 'c2' }] })
  expect(message.warning).toHaveBeenCalledWith('导演剧本转化完成：成功 2 集，失败 1 集，跳过 2 集。')
})

test('the copy of a deleted episode stands between no neighbours', async () => {
  const drama = await openDrama(['一', '二', '三'], [done('新一'), done('新三')])
  drama.store.updateChapter('c2', { title: conflictCopyTitle('第2集') })
  const chapters = ['c1', 'c3'].map((id) => ({ id, title: id }))
  await untilDone(runDirectorScriptBatch(drama.store, message, { ...ORDER, chapters }))
  expect(toLines(drama)).toEqual(['c1<', 'c3<新一'])
})

test('episodes apart run side by side; after a cancel none begins and none is written', async () => {
  const drama = await openDrama(['一', '二', '三', '四'], [])
  const chapters = ['c1', 'c2', 'c4'].map((id) => ({ id, title: id }))
  const batch = runDirectorScriptBatch(drama.store, message, { ...ORDER, chapters })
  await waitUntil(() => drama.requests.length === 2)
  const [task] = drama.store.runningAiTasks.filter(({ progress }) => progress)
  drama.store.cancelAiTask(task?.key ?? '')
  expect(await untilDone(batch)).toMatchObject({ success: 0, failed: 0, canceled: true })
  expect(toLines(drama)).toEqual(['c1<', 'c4<三'])
  expect(drama.store.recentAiTasks.map(({ stage }) => stage)).toEqual(['canceled', 'canceled', 'canceled'])
  expect(drama.stored('c1')).toBe('<p>一</p>')
})

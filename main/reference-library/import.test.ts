import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { createMemoryDialogs } from '@desktop/memory/memory-desktop'
import { temporaryDirectory } from '@main/support/testing'
import { readReferenceSource } from '@main/transfer/reference-source'
import { aZip, encodeGbk, epubFiles } from '@main/transfer/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import { normalizeSettings } from '@shared/ai/settings'
import { type Deferred, deferred } from '@shared/async/waits'
import { aPayload } from '@shared/testing/builders'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type ImportDeps, registerReferenceImportChannels } from './import-channels'
import { registerOutlineImportChannel } from './outline-channel'
import type { SourceReader } from './source-reader'
import { startReferenceLibrary } from './start'

async function open(reader?: Pick<SourceReader, 'read'>) {
  const workspace = await openSeededWorkspace(aPayload())
  const dialogs = createMemoryDialogs()
  const deps: ImportDeps = {
    channels: workspace.channels,
    dialogs,
    workspace: workspace.store,
    model: { normalizeSettings: (settings) => normalizeSettings(settings, '') },
    indexReferenceNovel: vi.fn(async () => {}),
  }
  if (reader) {
    const inThisThread = { ...reader, rest: async () => {}, stop: async () => {} }
    registerReferenceImportChannels(deps, inThisThread)
    registerOutlineImportChannel(deps, inThisThread)
  } else onTestFinished(startReferenceLibrary(deps).stop)
  const library = join(workspace.dataDirectory, 'reference-novels')
  return { ...workspace, dialogs, library, folder: temporaryDirectory() }
}

/** A reader that finishes a book only when it is told to. */
async function openHeld(...names: string[]) {
  const reading = new Map<string, Deferred<void>>()
  const { channels, folder, library } = await open({
    async read(path) {
      const held = deferred()
      reading.set(basename(path), held)
      await held.promise
      return readReferenceSource(path)
    },
  })
  const filePaths = names.map((name) => join(folder, name))
  for (const path of filePaths) writeFileSync(path, `${basename(path)}的正文`)
  const start = (concurrency?: number) => channels.invoke('importReferenceNovelBatch', { filePaths, concurrency })
  const bookIdOf = (index: number) => channels.events('onReferenceImportProgress')[index]!.bookId!
  const finish = async (name: string) => {
    await expect.poll(() => [...reading.keys()]).toContain(name)
    reading.get(name)!.resolve()
  }
  const lastStates = () =>
    new Map(channels.events('onReferenceImportProgress').map((event) => [event.bookIndex, event.status]))
  return { channels, library, reading, start, bookIdOf, finish, lastStates }
}

test('a batch tells of every book, and one that cannot be read takes no other with it', async () => {
  const { channels, folder, library } = await open()
  const damaged = epubFiles(['<p>甲</p>', '<p>乙</p>'])
  delete damaged['OEBPS/正文/a 1&.xhtml']
  const files = {
    '灯船.txt': encodeGbk('第1章 灯\n灯船来了。\n第2章 船\n她上了船。'),
    '锁.epub': await aZip({ ...epubFiles(['<p>甲</p>']), 'META-INF/rights.xml': '<rights/>' }),
    '空.txt': '',
    '缺页.epub': await aZip(damaged),
  }
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
  const filePaths = Object.keys(files).map((name) => join(folder, name))
  const answer = await channels.invoke('importReferenceNovelBatch', { filePaths, concurrency: 2 })

  if (!answer.success) throw new Error(answer.error)
  expect(answer.results.map(({ fileName, error }) => [fileName, error])).toEqual([
    ['灯船.txt', undefined],
    ['锁.epub', '暂不支持带 DRM/加密资源的 EPUB，请导入未加密版本。'],
    ['空.txt', expect.stringContaining('没有可用正文')],
    ['缺页.epub', undefined],
  ])
  expect(channels.events('onReferenceImportProgress').map(({ message }) => message)).toContainEqual(
    expect.stringContaining('有 1 个文档缺失或已损坏，其中的内容不会导入：正文/a 1&.xhtml'),
  )
  const work = answer.results[0]!.result!.referenceWork
  expect(work).toMatchObject({
    title: '灯船',
    source: 'TXT',
    notes: '已导入原文，尚未拆解。适配：novel-short',
    metadata: {
      workKind: 'novel-short',
      contractStatus: 'legacy',
      importedOnly: true,
      chapterCount: 2,
      primaryOutputs: { styleProfile: false, beatUnits: false, originalText: true },
    },
  })
  expect(work.analysis?.metrics).toHaveLength(7)
  expect(readdirSync(library)).toHaveLength(2)
  expect(await channels.invoke('readReferenceNovelText', work.id)).toEqual({
    success: true,
    content: '第1章 灯\n灯船来了。\n第2章 船\n她上了船。',
  })
  expect(channels.events('onReferenceImportProgress').filter(({ bookIndex }) => bookIndex === 1)).toMatchObject([
    { phase: 'extracting', status: 'queued', message: '排队中…', sourceTitle: '灯船.txt', bookTotal: 4 },
    { phase: 'extracting', status: 'running', percent: 5 },
    { phase: 'saving', status: 'running', percent: 72, sourceTitle: '灯船' },
    { phase: 'done', status: 'success', percent: 100 },
  ])
})

test.each([
  [2, 2],
  [0, 1],
  [20, 4],
  [undefined, 3],
])(
  'of four books, a concurrency of %s reads %s at once, and the answer keeps the order of the files',
  async (asked, atOnce) => {
    const { start, finish, reading } = await openHeld('甲.txt', '乙.txt', '丙.txt', '丁.txt')
    const answer = start(asked)
    await expect.poll(() => reading.size).toBe(atOnce)
    for (const name of [...reading.keys()].reverse()) await finish(name)
    for (const name of ['甲.txt', '乙.txt', '丙.txt', '丁.txt']) await finish(name)
    expect(await answer).toMatchObject({ results: [{ fileName: '甲.txt' }, { fileName: '乙.txt' }, {}, {}] })
  },
)

test('a cancelled book is read to its end, but not kept; one whose turn is still to come is not read', async () => {
  const { channels, library, start, bookIdOf, finish, reading, lastStates } = await openHeld(
    '甲.txt',
    '乙.txt',
    '丙.txt',
  )
  const answer = start(1)
  await expect.poll(() => reading.size).toBe(1)
  for (const index of [0, 1]) await channels.invoke('cancelReferenceNovelBook', bookIdOf(index))
  await finish('甲.txt')
  await finish('丙.txt')
  const canceled = { success: false, error: '已取消' }
  expect(await answer).toMatchObject({ success: true, results: [canceled, canceled, { success: true }] })
  expect([...lastStates().values()]).toEqual(['canceled', 'canceled', 'success'])
  expect([...reading.keys()]).toEqual(['甲.txt', '丙.txt'])
  expect(readdirSync(library)).toHaveLength(1)

  reading.clear()
  const whole = start(1)
  await expect.poll(() => reading.size).toBe(1)
  await channels.invoke('cancelReferenceNovelBook', '')
  await finish('甲.txt')
  expect(await whole).toMatchObject({ success: true, results: [canceled, canceled, canceled] })
  expect(await channels.invoke('cancelReferenceNovelBook', '')).toEqual({
    success: false,
    error: '没有正在进行的批量任务',
  })
})

test.each([
  ['', '缺少参考作品 ID'],
  ['../x', '云端资源路径无效'],
  ['reference-gone', '未找到该参考作品的原文存档，可能是旧版本导入的作品'],
])('the text of the work "%s" is refused', async (workId, error) => {
  const { channels, dataDirectory } = await open()
  writeFileSync(join(dataDirectory, 'x.txt'), '别处的文件')
  expect(await channels.invoke('readReferenceNovelText', workId)).toEqual({ success: false, error })
})

test('an outline arrives with its episodes; one that cannot be told apart leaves nothing behind', async () => {
  const { channels, dialogs, folder, library } = await open({ read: readReferenceSource })
  async function importOutline(name: string, content: string | Buffer) {
    const path = join(folder, name)
    writeFileSync(path, content)
    dialogs.answers.openFiles.push([path])
    return channels.invoke('importReferenceEpisodeOutline', {})
  }
  const outline = '第1集 开端\n她走了。\n第1集\n她回来了。'
  expect(await importOutline('集纲.txt', outline)).toEqual({
    success: false,
    canceled: false,
    error: '集纲中出现重复集数：第1集。请合并后重新导入。',
  })
  expect(await importOutline('大纲.txt', '她走了。')).toMatchObject({
    error: expect.stringContaining('没有识别到分集'),
  })
  expect(existsSync(library)).toBe(false)

  const cellsOf = (...texts: string[]) => texts.map((text) => `<w:tc><w:p><w:t>${text}</w:t></w:p></w:tc>`).join('')
  const rows = [cellsOf('集数', '剧情'), cellsOf('1', '她走了。'), cellsOf('2', '她回来了。')]
  const table = `<w:body><w:tbl>${rows.map((cells) => `<w:tr>${cells}</w:tr>`).join('')}</w:tbl></w:body>`
  expect(await importOutline('表.docx', await aZip({ 'word/document.xml': table }))).toMatchObject({
    result: { episodes: [{ content: '第1集\n她走了。' }, { content: '第2集\n她回来了。' }] },
  })

  for (const [name, title] of [
    ['霸总归来-分集集纲.txt', '霸总归来'],
    ['集纲.txt', '集纲'],
  ] as const) {
    const answer = await importOutline(name, outline.replace('第1集\n', 'EP02\n'))
    if (!answer.success) throw new Error(answer.error)
    const { referenceWork, episodes } = answer.result
    expect(referenceWork).toMatchObject({
      title,
      source: '集纲导入',
      metadata: { chapterCount: 2, characterCount: 18 },
    })
    expect(episodes.map((episode) => episode.title)).toEqual(['第1集：开端', '第2集'])
    const stored = await channels.invoke('readReferenceNovelText', referenceWork.id)
    expect(stored).toMatchObject({ content: expect.stringContaining('第1集 开端') })
  }
})

test('a save removes the text of a deleted work, and no other file', async () => {
  const { store, load, save, library } = await open()
  const texts = store.referenceTexts
  await texts.write('kept', '甲')
  await texts.write('deleted', '乙')
  await texts.write('on-its-way', '丙')
  writeFileSync(join(library, 'notes.md'), '笔记')
  writeFileSync(join(library, 'from-an-earlier-run.txt'), '丁')
  const page = await load()
  const works = ['kept', 'deleted'].map((id) => ({ id, title: id, source: '', notes: '', fileName: '', metadata: {} }))
  await save({ ...page, referenceWorks: works })
  expect(readdirSync(library).sort()).toEqual(['deleted.txt', 'kept.txt', 'notes.md', 'on-its-way.txt'])

  // A page that has not heard of the works saves as well.
  await save({ ...page, theme: 'other' }, 'stale')
  expect(existsSync(join(library, 'kept.txt'))).toBe(true)
  await save({ ...page, referenceWorks: works.slice(0, 1) })
  expect(readdirSync(library).sort()).toEqual(['kept.txt', 'notes.md', 'on-its-way.txt'])
})

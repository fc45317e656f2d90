import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryDialogs } from '@desktop/memory/memory-desktop'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import { aChapter, aPayload, aVolume } from '@shared/testing/builders'
import { expect, onTestFinished, test } from 'vitest'
import { extractDocxText } from './reading/docx'
import { startTransfer } from './start'
import { aZip } from './testing'

async function start() {
  const chapters = [
    aChapter({ id: 'c1', content: '<p>甲</p><p>乙 &amp; 丙</p>', humanizedContent: ' ' }),
    aChapter({ id: 'c2', volumeId: 'v2', title: '' }),
  ]
  const outlineVolumes = [aVolume({ title: '风起' }), aVolume({ id: 'v2', title: '云涌' })]
  const { channels, store } = await openSeededWorkspace(aPayload({ chapters, outlineVolumes }))
  const dialogs = createMemoryDialogs()
  onTestFinished(startTransfer({ channels, dialogs, workspace: store }).stop)
  return { channels, dialogs, store, folder: temporaryDirectory() }
}

test('the layout of an exported book, and of a chapter as a document', async () => {
  const { channels, dialogs, folder } = await start()
  const [book, chapter] = [join(folder, 'a.txt'), join(folder, 'a.docx')]
  dialogs.answers.saveFile.push(book, chapter)
  await channels.invoke('exportText', { projectId: 'p1', rawText: '不写这个' })
  const end = '-'.repeat(48)
  expect(readFileSync(book, 'utf8')).toBe(
    `# 雾港来信\n版本：去 AI 版\n\n## 风起\n\n第1章：开篇\n\n　　甲\n　　乙 & 丙\n\n${end}\n\n## 云涌\n\n第2章：未命名章节\n\n（暂无正文内容）\n\n${end}\n`,
  )

  await channels.invoke('exportChapterDocx', {
    title: ' ',
    content: '　　甲\u0001<乙>\r\n\n𠮷\ud800',
    unitLabel: '分集',
  })
  expect((await extractDocxText(readFileSync(chapter))).text).toBe('未命名分集\n甲<乙>\n\n𠮷\n')
})

test.each([
  ['重写', '旧的去 AI 稿'],
  // Pasted in from another chapter, it would be missing there.
  ['重写，后面还接着下一章的正文', '重写，后面还接着下一章的正文'],
])(
  'a de-AI version from before the chapter was changed goes out only when it is asked for (%s)',
  async (text, older) => {
    const { channels, dialogs, store, folder } = await start()
    for (const change of [{ humanizedContent: '旧的去 AI 稿' }, { content: `<p>${text}</p>` }])
      await store.writeChapter('p1', 'c1', change)
    const file = join(folder, 'a.txt')
    dialogs.answers.saveFile.push(file, file)
    const exported = async (withOlderHumanized?: boolean) => {
      await channels.invoke('exportText', { projectId: 'p1', version: 'humanized', withOlderHumanized })
      return /\u3000\u3000.*/.exec(readFileSync(file, 'utf8'))?.[0].trim()
    }
    expect([await exported(), await exported(true)]).toEqual([text, older])
  },
)

test('what cannot be exported is told, before the dialog where that is known', async () => {
  const { channels, dialogs, folder } = await start()
  expect(await channels.invoke('exportText', { projectId: 'gone' })).toMatchObject({ error: '没有找到要导出的项目。' })
  expect(await channels.invoke('exportText', { rawText: '' })).toMatchObject({ error: '没有可导出的内容。' })
  expect(dialogs.shown).toEqual([])
  expect(await channels.invoke('exportText', { rawText: '甲' })).toEqual({ success: false, canceled: true })
  dialogs.answers.saveFile.push(folder)
  expect(await channels.invoke('exportText', { rawText: '甲' })).toEqual({
    success: false,
    canceled: false,
    error: expect.stringContaining('文件无法写入'),
  })
})

test('the episodes of a script may be the numbered rows of a table', async () => {
  const { channels, dialogs, folder } = await start()
  const rows = ['集数 台词', '1 林晚：走。', '2 沈砚：好。'].map((row) => {
    const cells = row.split(' ').map((text) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`)
    return `<w:tr>${cells.join('')}</w:tr>`
  })
  const file = join(folder, 'a.docx')
  writeFileSync(file, await aZip({ 'word/document.xml': `<w:body><w:tbl>${rows.join('')}</w:tbl></w:body>` }))
  dialogs.answers.openFiles.push([file])
  expect(await channels.invoke('importChapterText', { projectKind: 'short-drama' })).toMatchObject({
    result: { previewTitles: ['第1集', '第2集'], payload: { chapters: [{ content: '林晚：走。' }, {}] } },
  })
})

test('files that cannot be imported', async () => {
  const { channels, dialogs, folder } = await start()
  const reasons = {
    'a.txt': '没有可用正文',
    'a.pdf': '暂不支持',
    'a.docx': 'DOCX 文件无法打开：文件不完整、已损坏或有密码保护',
    'a.epub': 'EPUB 文件无法打开：文件不完整、已损坏或有密码保护',
  }
  for (const [name, reason] of Object.entries(reasons)) {
    writeFileSync(join(folder, name), ' \n')
    dialogs.answers.openFiles.push([join(folder, name)])
    expect(await channels.invoke('importChapterText', {})).toMatchObject({ error: expect.stringContaining(reason) })
  }
  expect(await channels.invoke('importOutlineText', {})).toEqual({ success: false, canceled: true })
})

import { readFile, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { extractDocxText } from '@main/transfer/reading/docx'
import { aDocx, aZip, encodeGbk, epubFiles } from '@main/transfer/testing'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { aChapter, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { formatChineseNumber } from '@shared/text/unit-numbers'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import {
  chapterRow,
  chooseFromMore,
  expectText,
  openChapter,
  readyToWrite,
  storedBody,
  typeAtEnd,
} from './harness/chapter-studio'
import { button, createBlankProject } from './harness/home'

type StoredChapter = { title: string; content: string }

const storedChapters = (studio: Studio) =>
  studio.query<StoredChapter>('SELECT title, content FROM chapters ORDER BY sort_order')

async function aFile(studio: Studio, name: string, content: string | Buffer): Promise<string> {
  const path = join(studio.filesDir, name)
  await writeFile(path, content)
  return path
}

/** Confirms the preview in the mode that it presets, unless another is named, and answers the preset one. */
async function importFile(studio: Studio, path: string, { entry = '导入正文', mode = '', twice = false } = {}) {
  const { page } = studio
  const dialog = page.getByRole('dialog', { name: /^导入/ })
  await studio.chooseFiles([path], () => button(page, entry).click())
  await dialog.getByText(basename(path)).waitFor()
  const preset = await dialog.getByRole('radio', { checked: true }).inputValue()
  if (mode) {
    // Chapters of the same titles are not doubled by a quick click.
    await button(page, '确认导入').click()
    await button(page, '返回').click()
    await dialog.getByText(mode).first().click()
  }
  if (twice) {
    await button(page, '确认导入').click()
    // An earlier one may still be showing.
    await page.getByText('文件里的章节书里都有了，没有需要追加的').last().waitFor()
    await dialog.getByText('不重复追加这').click()
  }
  await button(page, '确认导入').click()
  await dialog.waitFor({ state: 'hidden' })
  return preset
}

async function exportBook(studio: Studio, option: string) {
  const { page } = studio
  const path = join(studio.filesDir, `${option}.txt`)
  await page.getByRole('button', { name: option }).click()
  const proposal = basename(await studio.choosePath(path))
  // An earlier export's toast may still be showing.
  await page.getByText(option.includes('原版') ? '全本原版已导出' : '全本去AI版已导出').waitFor()
  await page.getByRole('dialog', { name: '全本导出' }).waitFor({ state: 'hidden' })
  return { path, proposal, text: await readFile(path, 'utf8') }
}

test('manuscripts arrive as chapters in order, and the exported book comes back as the same text', async () => {
  const studio = await openStudio()
  const { page } = studio
  await page.setViewportSize({ width: 1440, height: 900 })
  await createBlankProject(page, '灯船', '一条灯船夜夜靠岸。')
  await button(page, '章节正文').click()
  await readyToWrite(studio)

  const filler = '河上的灯一盏一盏亮了起来，他站在船头没有说话。'.repeat(120)
  const numbers = Array.from({ length: 300 }, (_, index) => index + 1)
  const text = numbers.map(
    (n) => `第${formatChineseNumber(n)}章 夜航\r\n\r\n　　<系统>第${n}夜。\r\n\r\n　　${filler}\r\n\r\n`,
  )
  const novel = numbers.map((n) => ({
    title: `第${formatChineseNumber(n)}章：夜航`,
    content: `<p>&lt;系统&gt;第${n}夜。</p><p>${filler}</p>`,
  }))
  const gbk = await aFile(studio, '灯船.TXT', encodeGbk(text.join('')))
  expect(await importFile(studio, gbk)).toBe('overwrite')
  await page.getByText('已导入 300 个章节').waitFor()
  await expectText(studio, `<系统>第1夜。${filler}`)
  expect(storedChapters(studio)).toEqual(novel)

  expect(await importFile(studio, gbk, { twice: true })).toBe('copy')
  await importFile(studio, await aFile(studio, '续.docx', await aDocx(['第1章 甲\n雨停了。', '第2章 乙', '天亮了。'])))
  const epub = await aZip(epubFiles(['<h1>第1章 丙</h1><p>潮来了。</p>', '<h2>第2章 丁</h2><p>潮&#x9000;了。</p>']))
  await importFile(studio, await aFile(studio, '外传.epub', epub))
  const book = [
    ...novel,
    ...novel,
    { title: '第1章：甲', content: '<p>雨停了。</p>' },
    { title: '第2章：乙', content: '<p>天亮了。</p>' },
    { title: '第1章：丙', content: '<p>潮来了。</p>' },
    { title: '第2章：丁', content: '<p>潮退了。</p>' },
  ]
  expect(storedChapters(studio)).toEqual(book)

  await chooseFromMore(studio, '全本导出')
  await importFile(studio, (await exportBook(studio, '导出原版')).path, { twice: true })
  expect(storedChapters(studio)).toEqual([...book, ...book])
  expect(studio.pageErrors).toEqual([])
})

function tenChapters() {
  const chapters = Array.from({ length: 10 }, (_, index) =>
    aChapter({
      id: `c${index + 1}`,
      title: `第${index + 1}章：夜航`,
      summary: '作者的摘要',
      content: `<p>原文${index + 1}</p>`,
      humanizedContent: [2, 5, 9].includes(index + 1) ? `<p>改写${index + 1}</p>` : '',
    }),
  )
  const chapterParallelDocuments = [2, 9].map((n) =>
    aParallelDocument({ id: `d${n}`, chapterId: `c${n}`, sourceMark: sourceMarkOf(`原文${n}`) }),
  )
  const payload = aPayload({ chapters, chapterParallelDocuments })
  return { ...payload, projects: payload.projects.map((project) => ({ ...project, title: '我的 书' })) }
}

test('exports hold the chapters that were never opened and the words just typed', async () => {
  const studio = await openStudio({ workspace: tenChapters() })
  const { page } = studio
  await openChapter(studio, 'c1')
  await typeAtEnd(studio, '刚写')
  await chooseFromMore(studio, '全本导出')
  const { proposal, text } = await exportBook(studio, '导出去 AI 版')
  expect(proposal).toBe('我的-书-全本-去AI版.txt')
  expect(text.match(/^第\d+章：夜航$/gm)).toHaveLength(10)
  expect(text.match(/(?<=^\u3000\u3000)(?:原文|改写).*/gm)?.join(' ')).toBe(
    '原文1刚写 改写2 原文3 原文4 改写5 原文6 原文7 原文8 改写9 原文10',
  )

  for (const format of ['TXT', 'DOCX']) {
    // The second right click finds a menu open.
    for (const title of ['第9章：夜航', '第7章：夜航']) await chapterRow(studio, title).click({ button: 'right' })
    await page.getByText(`导出 ${format}`).click()
    await studio.choosePath(join(studio.filesDir, `七.${format.toLowerCase()}`))
    await page.getByText(`已导出《第7章：夜航》${format}`).waitFor()
  }
  expect(await readFile(join(studio.filesDir, '七.txt'), 'utf8')).toBe('第7章：夜航\n\n\u3000\u3000原文7')
  expect((await extractDocxText(await readFile(join(studio.filesDir, '七.docx')))).text).toBe('第7章：夜航\n原文7\n')

  await button(page, '返回工作台').click()
  await button(page, '全本导出').click()
  await page.getByText('共 10 个章节，其中 3 个已保存去 AI 版本。').waitFor()
  await page.getByRole('button', { name: '导出原版' }).click()
  await studio.choosePath(null)
  expect((await exportBook(studio, '导出原版')).text).not.toContain('改写')
  expect(await page.locator('.n-message--error-type').count()).toBe(0)
})

test('an overwriting import keeps the old text as a version, and leaves the other chapters alone', async () => {
  const studio = await openStudio({ workspace: tenChapters() })
  const versions = () =>
    studio.query<StoredChapter>('SELECT content FROM chapter_versions').map(({ content }) => content)
  const revised = [1, 2, 3, 4, 5, 6, 7, 8, 11]
  const file = await aFile(studio, '修订.md', revised.map((n) => `## 第${n}章 夜航\n新文${n}`).join('\n'))
  await openChapter(studio, 'c1')
  await typeAtEnd(studio, '刚写')
  expect(await importFile(studio, file, { mode: '覆盖导入' })).toBe('copy')
  await studio.page.getByText('第2章的分镜早于现在的正文', { exact: true }).waitFor()
  await expectText(studio, '新文1')
  const replaced = ['1刚写', 2, 3, 4, 5, 6, 7, 8].map((end) => `<p>原文${end}</p>`)
  expect(versions().sort()).toEqual(replaced)

  // Back to a text that the last whole save held already.
  await studio.page.locator('.manuscript').click()
  await typeAtEnd(studio, '又写')
  await importFile(studio, file, { mode: '覆盖导入' })
  await expectText(studio, '新文1')
  expect(storedBody(studio, 'c1')).toBe('<p>新文1</p>')

  await studio.restart()
  expect(storedChapters(studio).map(({ content }) => content)).toEqual(
    Array.from({ length: 11 }, (_, index) => `<p>${revised.includes(index + 1) ? '新文' : '原文'}${index + 1}</p>`),
  )
  expect(versions()).toHaveLength(9)
  // What was made from the old words is known as such, as after an edit.
  expect(studio.query("SELECT id FROM chapters WHERE humanized_content <> '' AND humanized_from <> ''")).toEqual([
    { id: 'c2' },
    { id: 'c5' },
  ])
  expect(versions()).toContain('<p>新文1又写</p>')
  expect(studio.query("SELECT id FROM chapters WHERE summary = '作者的摘要'")).toHaveLength(10)
})

test('an episode typed into an exported drama comes back between the others', async () => {
  const chapters = [1, 2, 3].map((at) => {
    const lines = [`${at}-1 渡口 日 外`, '△电视亮着。', `第${at + 1}集：他是谁？`, `林晚：这是第${at}夜。`]
    return aChapter({
      id: `c${at}`,
      title: `第${at}集：夜航${at}`,
      content: lines.map((line) => `<p>${line}</p>`).join(''),
    })
  })
  const studio = await openStudio({
    workspace: aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }),
  })
  await openChapter(studio, 'c1')
  await chooseFromMore(studio, '全本导出')
  const { path, text } = await exportBook(studio, '导出原版')
  await writeFile(path, text.replace(/(?<=第2夜。\n)/, '\n第3集：插入\n\n3-1 江上 夜 外\n林晚：走。\n'))
  await importFile(studio, path, { mode: '覆盖导入' })
  const titles = ['第1集：夜航1', '第2集：夜航2', '第3集：插入', '第3集：夜航3']
  expect(storedChapters(studio).map(({ title }) => title)).toEqual(titles)
})

test('the plot of a written episode that gives way to that of an outline file comes back from its versions', async () => {
  const episode = aChapter({ title: '第1集：靠岸', summary: '林晚认出了账本。', content: '<p>灯船来了。</p>' })
  const workspace = aPayload({ chapters: [episode] }, { projects: [aProject({ projectKind: 'short-drama' })] })
  const studio = await openStudio({ workspace })
  const { page } = studio
  await page.evaluate(`location.hash = '#/projects/p1/workbench/outline'`)
  await importFile(studio, await aFile(studio, '集纲.txt', '第1集 靠岸\n没有人来接她。'), { entry: '导入集纲' })
  await page.getByText('“第1集：靠岸”的剧情描述已换成文件里的，原来的在“历史版本”里').waitFor()
  await openChapter(studio, episode.id)
  for (const name of ['历史版本', '恢复此版本']) await button(page, name).click()
  await page.getByText('当前剧情描述将被该版本覆盖，正文不变').waitFor()
  await button(page, '确认恢复').click()
  const told = 'SELECT c.content, c.summary, i.summary AS plot FROM chapters c, outline_items i'
  const { content, summary } = episode
  await expect.poll(() => studio.query(told)).toEqual([{ content, summary, plot: summary }])
})

test('an outline file fills the outline panel, and a revised one does nothing before its author says what he means', async () => {
  const studio = await openStudio({ workspace: tenChapters() })
  const { page } = studio
  const outline =
    '《灯船》大纲\n第一卷 风起\n**本卷主线：** 找船。\n第1章 靠岸\n核心冲突：师徒反目\n第二卷 云涌\n第2章 离港'
  const file = await aFile(studio, '大纲.txt', outline)
  await page.evaluate(`location.hash = '#/projects/p1/workbench/outline'`)
  expect(await importFile(studio, file, { entry: '导入大纲' })).toBe('overwrite')
  await page.getByText('第2章：离港').first().waitFor()
  await page.getByText('本卷主线： 找船。').first().waitFor()
  await button(page, 'AI 补全分卷').first().click()
  const question = page.getByRole('dialog', { name: '第一卷 风起的 1 章都有大纲了，还要往后补吗？' })
  await question.getByText('新的章节会排在“第1章：靠岸”后面（1 次 AI 调用）').waitFor()
  await button(question, '取消').click()
  await question.waitFor({ state: 'hidden' })

  const revised = await aFile(
    studio,
    '修订.txt',
    outline.replace('第2章 离港', '第2章 账本\n第三卷 潮平\n第3章 离港\n船走了。'),
  )
  await studio.chooseFiles([revised], () => button(page, '导入大纲').click())
  const dialog = page.getByRole('dialog', { name: '导入大纲' })
  await dialog.getByText('旧内容不保留（剧情不同的有“第2章：离港”）').waitFor()
  await dialog.getByText('写好的章节按标题或序号对上节点，一起归入文件里的分卷，正文不变。').waitFor()
  await page.keyboard.press('Enter')
  expect(await dialog.getByRole('radio', { checked: true }).count()).toBe(0)
  expect(await button(page, '确认导入').isDisabled()).toBe(true)
  await dialog.getByText('覆盖导入').click()
  await button(page, '确认导入').click()
  await dialog.waitFor({ state: 'hidden' })
  await page.getByText('第3章：离港').first().waitFor()

  await studio.restart()
  const placed = `SELECT v.title AS volume, i.title, i.conflict FROM outline_items i
    JOIN outline_volumes v ON v.id = i.volume_id ORDER BY i.sort_order`
  expect(studio.query(placed)).toEqual([
    { volume: '第一卷 风起', title: '第1章：靠岸', conflict: '师徒反目' },
    { volume: '第二卷 云涌', title: '第2章：账本', conflict: '账本' },
    { volume: '第三卷 潮平', title: '第3章：离港', conflict: '船走了' },
  ])
})

import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { aChapter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { sampleChapterBody } from '@shared/testing/large-workspace'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import {
  clickChapter,
  expectText,
  manuscript,
  openChapter,
  readyToWrite,
  storedBody,
  typeAtEnd,
  untilSaved,
} from './harness/chapter-studio'

const twoChapters = () =>
  aPayload({
    chapters: [aChapter({ content: '<p>甲</p>' }), aChapter({ id: 'c2', title: '第2章：夜航', content: '<p>乙</p>' })],
  })

test('typed text survives a hard stop, a change of chapter, a reload and the emptying of a neighbour', async () => {
  const startedAt = Date.now()
  const studio = await openStudio({ workspace: twoChapters() })
  await openChapter(studio, 'c1')
  // Three edits within one turn of the page: however slow the machine, no pause lies between them.
  await studio.page.keyboard.press('Control+End')
  await studio.page.evaluate(async () => {
    for (const text of ['雨', '停', '了']) await Promise.resolve(document.execCommand('insertText', false, text))
  })
  await untilSaved(studio)
  expect(studio.query('SELECT * FROM workspace_mutation_log')).toHaveLength(1)
  await studio.killHost()
  await studio.start()
  await openChapter(studio, 'c1')
  await expectText(studio, '甲雨停了')
  const [project] = studio.query<{ last_edited: string }>('SELECT last_edited FROM projects')
  expect(Date.parse(project?.last_edited ?? '')).toBeGreaterThanOrEqual(startedAt)

  await studio.page.keyboard.press('Control+a')
  await studio.page.keyboard.press('Delete')
  await studio.page.keyboard.press('Control+s')
  await studio.page.locator('.n-message').getByText('空白正文不会保存').waitFor()
  await clickChapter(studio, '第2章：夜航')
  await studio.page.keyboard.press('Control+z')
  await typeAtEnd(studio, '船开了')
  await expect.poll(() => storedBody(studio, 'c2')).toBe('<p>乙船开了</p>')

  await studio.reload()
  await readyToWrite(studio)
  await expectText(studio, '乙船开了')
  await studio.page.evaluate(`location.hash = '#/projects/unknown/workbench'`)
  await expect.poll(() => new URL(studio.page.url()).hash).toMatch(/^#\/projects(\?|$)/)

  await openChapter(studio, 'c2')
  await typeAtEnd(studio, '。')
  await studio.closeWindow()
  await studio.ended()
  await studio.start()
  expect([storedBody(studio, 'c1'), storedBody(studio, 'c2')]).toEqual(['<p>甲雨停了</p>', '<p>乙船开了。</p>'])
  expect(studio.pageErrors).toEqual([])
})

test('an undo after an episode has got another number brings no scene of the old one back', async () => {
  const scenes = '<p>2-1 夜 内 渡口</p><p>雨停了。</p><p>2-2 日 外 桥头</p>'
  // Whoever has not split his script yet has others in the first one.
  const script = '<p>1-1 日 内 渡口</p><p>2-1 夜 外 灯塔</p>'
  const chapters = [
    aChapter({ title: '第1集：雾起', content: script }),
    aChapter({ id: 'c2', title: '第2集：夜航', content: scenes }),
  ]
  const studio = await openStudio({
    workspace: aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }),
  })
  await openChapter(studio, 'c2')
  await manuscript(studio).locator('p').first().click({ clickCount: 3 })
  await studio.page.keyboard.press('Backspace')
  await expectText(studio, '雨停了。2-2 日 外 桥头')
  const title = studio.page.getByRole('textbox', { name: /标题$/ })
  await title.fill('第5集：夜航')
  await title.press('Enter')
  await expectText(studio, '雨停了。5-2 日 外 桥头')
  await manuscript(studio).click()
  await studio.page.keyboard.press('Control+z')
  await expectText(studio, '5-1 夜 内 渡口雨停了。5-2 日 外 桥头')
  await studio.page.keyboard.press('Control+y')
  await expectText(studio, '雨停了。5-2 日 外 桥头')

  await openChapter(studio, 'c1')
  await manuscript(studio).locator('p').last().click({ clickCount: 3 })
  await studio.page.keyboard.press('Backspace')
  await expect.poll(() => storedBody(studio, 'c1')).not.toContain('灯塔')
  await studio.page.keyboard.press('Control+z')
  await expect.poll(() => storedBody(studio, 'c1')).toContain('灯塔')
  expect(storedBody(studio, 'c1')).toBe(script)
})

test('whoever goes from the text of one work to that of another writes on there', async () => {
  const payload = twoChapters()
  const projects = [...payload.projects, aProject({ id: 'p2', title: '逆风' })]
  const p2 = aWorkspace({ chapters: [aChapter({ id: 'd1', content: '<p>丙</p>' })] })
  const studio = await openStudio({ workspace: { ...payload, projects, workspaces: { ...payload.workspaces, p2 } } })
  await openChapter(studio, 'c1')
  await typeAtEnd(studio, '风')
  await openChapter(studio, 'd1', 'p2')
  await studio.page.goBack()
  await readyToWrite(studio)
  await typeAtEnd(studio, '雨')
  await expectText(studio, '甲风雨')
})

test('a batch whose worker ends under it is saved once, and the author sees nothing of it', async () => {
  const preload = JSON.stringify(join(import.meta.dirname, 'harness', 'end-persistence-worker.cjs'))
  const studio = await openStudio({ workspace: twoChapters(), env: { NODE_OPTIONS: `--require ${preload}` } })
  await openChapter(studio, 'c1')
  for (const moment of ['before-commit', 'after-commit']) {
    writeFileSync(join(studio.filesDir, moment), '')
    await typeAtEnd(studio, '雨')
    await expect.poll(() => readdirSync(studio.filesDir)).toEqual([])
    await untilSaved(studio)
  }
  expect(studio.query('SELECT * FROM workspace_mutation_log')).toHaveLength(2)
  expect([storedBody(studio, 'c1'), await studio.page.getByRole('alert').count()]).toEqual(['<p>甲雨雨</p>', 0])
  expect(studio.pageErrors).toEqual([])
})

test('an input method is not disturbed by saving, and its text stays in its chapter', async () => {
  const studio = await openStudio({ workspace: twoChapters() })
  const { page } = studio
  async function compose(text: string): Promise<void> {
    const devtools = await studio.page.context().newCDPSession(studio.page)
    await devtools.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  }
  await openChapter(studio, 'c1')

  await typeAtEnd(studio, '，')
  await compose('ni')
  await expect.poll(() => storedBody(studio, 'c1')).toBe('<p>甲，</p>')
  await compose('nihao')
  await page.keyboard.insertText('你好')
  await expect.poll(() => storedBody(studio, 'c1')).toBe('<p>甲，你好</p>')

  await compose('ma')
  await page.evaluate(`location.hash = '#/projects/p1/chapters/c2'`)
  await expectText(studio, '乙')
  await readyToWrite(studio)

  await clickChapter(studio, '第1章：开篇')
  await expectText(studio, '甲，你好')
  await page.keyboard.press('Control+A')
  await compose('fugai')
  await clickChapter(studio, '第2章：夜航')
  await expectText(studio, '乙')
  await untilSaved(studio)
  expect(storedBody(studio, 'c1')).toBe('<p>甲，你好</p>')

  await typeAtEnd(studio, '。')
  await compose('guanbi')
  await studio.restart()
  expect(storedBody(studio, 'c2')).toBe('<p>乙。</p>')

  await openChapter(studio, 'c2')
  await readyToWrite(studio)
  await typeAtEnd(studio, '！')
  await compose('guanbi')
  await Promise.all([studio.page.waitForEvent('close'), studio.closeWindow()])
  expect([storedBody(studio, 'c2'), studio.pageErrors]).toEqual(['<p>乙。！</p>', []])
})

test('typing survives a restart with incremental saving switched off', async () => {
  const studio = await openStudio({ workspace: twoChapters(), env: { VQ_WORKSPACE_MUTATION_V1: '0' } })
  await openChapter(studio, 'c1')
  await typeAtEnd(studio, '雨停了')
  await untilSaved(studio)
  await studio.restart()
  await openChapter(studio, 'c1')
  await expectText(studio, '甲雨停了')
  expect([storedBody(studio, 'c2'), studio.query('SELECT * FROM workspace_mutation_log')]).toEqual(['<p>乙</p>', []])
})

test('reading and renaming in a long book changes no body', async () => {
  const chapters = Array.from({ length: 60 }, (_, index) =>
    aChapter({
      id: `c${index}`,
      title: `第${index + 1}章：夜航`,
      content: sampleChapterBody(index === 0 ? 545 : 200, index),
      humanizedContent: index % 4 === 0 ? `<p>去痕稿 ${index}</p>` : '',
    }),
  )
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const loaded = await studio.call('loadWorkspace', undefined)
  expect(loaded).toMatchObject({ payload: { projects: [{ wordCount: '12,345 字' }] } })
  expect(JSON.stringify(loaded)).not.toContain('林晚')

  await openChapter(studio, 'c0')
  for (const { title, content } of chapters.slice(1, 11)) {
    await clickChapter(studio, title)
    await expect.poll(() => manuscript(studio).innerHTML()).toBe(content)
  }
  await studio.page.getByRole('textbox', { name: '章节标题' }).fill('第11章：改名')
  await studio.page.keyboard.press('Control+s')
  await studio.page.getByText('当前章节已保存').waitFor()
  await studio.restart()

  expect(studio.query('SELECT id, title, content, humanized_content FROM chapters ORDER BY sort_order')).toEqual(
    chapters.map(({ id, title, content, humanizedContent }) => ({
      id,
      title: id === 'c10' ? '第11章：改名' : title,
      content,
      humanized_content: humanizedContent,
    })),
  )
})

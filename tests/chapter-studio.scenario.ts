import { aChapter, aParallelDocument, aPayload } from '@shared/testing/builders'
import { sampleChapterBody } from '@shared/testing/large-workspace'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import {
  chapterRow,
  chooseFromMore,
  clickChapter,
  expectText,
  manuscript,
  openChapter,
  readyToWrite,
  storedBody,
  typeAtEnd,
  untilSaved,
} from './harness/chapter-studio'
import { APP_STORE } from './harness/interface'

const press = ({ page }: Studio, name: string) => page.getByRole('button', { name, exact: true }).click()
const storedIds = (studio: Studio) => studio.query('SELECT id FROM chapters ORDER BY sort_order').map(({ id }) => id)

test('finding, replacing, the context menu and versions', async () => {
  const body = '<p>灯船来了，灯船走了。</p><p>灯船<strong>不</strong>回头。</p>'
  const studio = await openStudio({ workspace: aPayload({ chapters: [aChapter({ content: body })] }) })
  const { page } = studio
  const term = page.getByPlaceholder('查找')
  await openChapter(studio, 'c1')

  await page.keyboard.press('Control+f')
  await term.fill('灯船不')
  await page.getByText('1/1').waitFor()
  await term.fill('灯船')
  await page.getByText('1/3').waitFor()
  await press(studio, '上一个 (Shift+Enter)')
  await page.getByText('3/3').waitFor()
  await press(studio, '替换')
  await page.getByPlaceholder('替换为').press('Enter')
  await page.getByText('1/3').waitFor()
  const replace = page.getByRole('region', { name: '查找和替换' }).getByText('替换', { exact: true })
  await replace.click()
  await page.getByText('1/2').waitFor()
  await page.keyboard.press('Control+z')
  await page.getByText('1/3').waitFor()
  await press(studio, '全部替换')
  await expectText(studio, '来了，走了。不回头。')
  await page.keyboard.press('Control+z')
  await page.getByText('1/3').waitFor()
  await term.press('Escape')
  await expect.poll(() => manuscript(studio).innerHTML()).toBe(body)
  // What is selected is found where it stands.
  for (const key of ['Control+End', 'Home', 'Shift+ArrowRight', 'Shift+ArrowRight', 'Control+f'])
    await page.keyboard.press(key)
  await page.getByText('3/3').waitFor()
  await term.press('Escape')

  await typeAtEnd(studio, '完')
  await press(studio, '历史版本')
  await press(studio, '保存当前版本')
  await page.getByText('已生成当前章节的历史版本快照').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })

  await page.evaluate(() => navigator.clipboard.writeText('<b>一\n二'))
  await manuscript(studio).click({ button: 'right' })
  await page.getByRole('menuitem', { name: '全选' }).click()
  await manuscript(studio)
    .getByText('灯船来了')
    .click({ button: 'right', position: { x: 60, y: 16 } })
  await page.getByRole('menuitem', { name: '粘贴为纯文本' }).click()
  await expect.poll(() => storedBody(studio, 'c1')).toBe('<p>&lt;b&gt;一</p><p>二</p>')

  await press(studio, '历史版本')
  await page.getByText('全文', { exact: true }).click()
  await page
    .locator('.text-diff ins')
    .first()
    .click({ clickCount: 3, position: { x: 20, y: 10 } })
  await page.keyboard.press('Control+c')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('灯船来了，灯船走了。')
  await press(studio, '恢复此版本')
  await press(studio, '确认恢复')
  await page.getByText('历史版本已恢复到当前章节').waitFor()
  await expectText(studio, '灯船来了，灯船走了。灯船不回头。完')
  await expect.poll(() => storedBody(studio, 'c1')).toBe(body.replace('回头。', '回头。完'))
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  await page.keyboard.press('Control+z')
  await expectText(studio, '<b>一二')
  await page.keyboard.press('Control+y')
  await expectText(studio, '灯船来了，灯船走了。灯船不回头。完')
  expect(studio.query('SELECT id FROM chapter_versions')).toHaveLength(2)
  expect(studio.pageErrors).toEqual([])
})

test('adding, describing, moving and deleting chapters and their documents', async () => {
  const chapters = ['一', '二', '三'].map((title, at) =>
    aChapter({ id: `c${at + 1}`, title, content: `<p>${title}</p>` }),
  )
  const chapterParallelDocuments = [aParallelDocument({ id: 'd1', title: '初拆', skillName: '镜头表' })]
  const studio = await openStudio({ workspace: aPayload({ chapters, chapterParallelDocuments }) })
  const { page } = studio
  const choose = (entry: string) => page.locator('.n-dropdown-option-body', { hasText: entry }).click()
  await openChapter(studio, 'c1')

  await page.getByRole('treeitem', { name: '镜头表' }).click()
  await expectText(studio, '分镜')
  await typeAtEnd(studio, '一场')
  await clickChapter(studio, '二')
  await page.keyboard.press('Control+s')
  await expect
    .poll(() => studio.query('SELECT content FROM chapter_parallel_documents'))
    .toEqual([{ content: '<p>分镜一场</p>' }])

  await chapterRow(studio, '三').click({ button: 'right' })
  await choose('调整列表位置')
  await choose('移到卷首')
  await expect.poll(() => storedIds(studio)).toEqual(['c3', 'c1', 'c2'])

  await page.getByRole('treeitem', { name: '新增章节' }).click()
  await readyToWrite(studio)
  await typeAtEnd(studio, '新的开头')
  await chooseFromMore(studio, '章节信息')
  await page.getByRole('dialog').getByLabel('章节标题').fill('四')
  await page.getByLabel('预估字数').fill('4,500字')
  await press(studio, '保存修改')
  await expect
    .poll(() => studio.query(`SELECT content, word_target FROM chapters WHERE title = '四'`))
    .toEqual([{ content: '<p>新的开头</p>', word_target: '4500' }])

  // A first draft that starts behind an open question keeps it from being carried out.
  await chapterRow(studio, '三').click({ button: 'right' })
  await choose('删除章节')
  await page.evaluate(`void ${APP_STORE}.runTrackedAiTask(
    { key: 'chapter-first-draft', kind: 'chapter-draft', label: '初稿', timeoutMs: 0 },
    () => new Promise((resolve) => (window.finishDraft = resolve)))`)
  await press(studio, '确认删除')
  await page.getByText('AI 正在生成章节，删除章节已临时锁定').waitFor()
  expect(await manuscript(studio).getAttribute('contenteditable')).toBe('false')
  await page.evaluate('finishDraft()')
  await press(studio, '确认删除')
  await chapterRow(studio, '三').waitFor({ state: 'detached' })

  await press(studio, '批量删除')
  await press(studio, '全选')
  await chapterRow(studio, '四').click()
  await page.getByText('至少需要保留一个章节').waitFor()
  await press(studio, '删除')
  await page.getByText('确定删除“一”、“二”吗？').waitFor()
  await press(studio, '删除 2 个章节')
  await expect.poll(() => studio.query('SELECT title FROM chapters')).toEqual([{ title: '四' }])
  expect(studio.pageErrors).toEqual([])
})

test('a book of 500 chapters and a very long chapter are handled by keyboard', async () => {
  const chapters = Array.from({ length: 500 }, (_, at) => aChapter({ id: `c${at}`, title: `第${at + 1}章：夜航` }))
  const long = `${sampleChapterBody(15_000)}<p>独一无二</p>${sampleChapterBody(15_000)}`
  chapters[499] = aChapter({ id: 'long', title: '终章', content: long })
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { page } = studio
  const isInView = async (text: string) => {
    const box = await manuscript(studio).locator('p', { hasText: text }).boundingBox()
    return !!box && box.y > 76 && box.y < 874
  }
  await openChapter(studio, 'c0')
  expect(await page.getByRole('treeitem').count()).toBeLessThan(80)

  for (const key of ['End', 'ArrowUp', 'Enter']) await page.getByRole('tree').press(key)
  await readyToWrite(studio)
  await typeAtEnd(studio, '全书完')
  await expect.poll(() => isInView('全书完')).toBe(true)
  await untilSaved(studio)
  expect(storedBody(studio, 'long')).toBe(long.replace(/<\/p>$/, '全书完</p>'))

  await page.keyboard.press('Control+f')
  await page.getByPlaceholder('查找').fill('独一无二')
  await expect.poll(() => isInView('独一无二')).toBe(true)
  await page.keyboard.press('Escape')
  await clickChapter(studio, '第499章：夜航')
  await clickChapter(studio, '终章')
  await expect.poll(() => isInView('独一无二')).toBe(true)

  // The text stays under the mouse, and a press in the margin belongs to the line beside it.
  const area = page.locator('.pane .area')
  const frame = (await area.boundingBox())!
  const scrolled = await area.evaluate(({ scrollTop }) => scrollTop)
  await page.mouse.click(frame.x + frame.width / 2, frame.y + frame.height - 8)
  expect(await area.evaluate(({ scrollTop }) => scrollTop)).toBe(scrolled)
  const only = manuscript(studio).locator('p', { hasText: '独一无二' })
  const line = (await only.boundingBox())!
  const middle = line.y + line.height / 2
  const selected = () => page.evaluate(() => getSelection()?.toString())
  await page.mouse.click(line.x - 8, middle)
  await page.keyboard.press('Shift+End')
  expect(await selected()).toBe('独一无二')
  // Words that are dropped elsewhere are copied.
  const message = page.getByRole('textbox', { name: '给创作助理的消息' })
  const target = (await message.boundingBox())!
  const letter = line.height / 2
  await page.mouse.move(line.x + 3 * letter, middle)
  await page.mouse.down()
  await page.mouse.move(line.x + 3 * letter + 5, middle)
  await page.mouse.move(target.x + 20, target.y + 20, { steps: 3 })
  await page.mouse.up()
  await expect.poll(() => message.inputValue()).toBe('独一无二')
  expect(await only.count()).toBe(1)
  // The left half of a letter belongs to its word, too.
  const [first] = new Intl.Segmenter('zh', { granularity: 'word' }).segment('独一无二')
  await page.mouse.dblclick(line.x + 2.2 * letter, middle)
  expect(await selected()).toBe(first?.segment)

  await press(studio, '返回工作台')
  await manuscript(studio).waitFor({ state: 'hidden' })
  await openChapter(studio, 'long')
  await expect.poll(() => isInView('独一无二')).toBe(true)
  await chapterRow(studio, '终章').waitFor()
  expect(studio.pageErrors).toEqual([])
})

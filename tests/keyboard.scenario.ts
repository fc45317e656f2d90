// Where the keyboard's focus goes when what held it is gone, and what a reader calls the kit's controls.
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { chooseFromMore, clickChapter, manuscript, openChapter } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { card, choosePanel, openPanel, save, shows } from './harness/workbench'

const focused = (page: Page) =>
  expect.poll(() =>
    page.evaluate(() => {
      const { ariaLabel, textContent } = document.activeElement ?? {}
      return document.activeElement === document.body ? 'nowhere' : (ariaLabel ?? textContent)
    }),
  )

test('an author who only uses the keyboard never loses the place', async () => {
  const inspirationEntries = ['停摆的怀表', '第二封信', '灯塔'].map((title, at) => ({ id: `i${at}`, title }))
  const characters = ['林晚', '周砚'].map((name) => aCharacter({ id: name, name }))
  const studio = await openStudio({ workspace: aPayload({ inspirationEntries, characters }), hasMotion: true })
  const { page } = studio
  await button(page, '番茄风向标').press('Enter')
  await focused(page).toBe('番茄风向标')
  await button(page, '返回我的作品').press('Enter')
  await focused(page).toBe('我的作品')

  // The details make room for what they lead to, and come back.
  const details = /^仅本机/
  await page.getByRole('button', { name: details }).press('Enter')
  await button(page, '云端生成历史').press('Enter')
  await page.getByRole('dialog', { name: '云端生成历史' }).waitFor()
  await focused(page).toBe('关闭')
  for (const back of [/^云端生成历史$/, details]) {
    await page.keyboard.press('Escape')
    await focused(page).toMatch(back)
  }

  await openPanel(studio, '雾港来信', '灵感')
  for (const [title, next] of [
    ['第二封信', /^灯塔/],
    ['灯塔', /^停摆的怀表/],
  ] as const) {
    await button(card(page, title), '更多操作').press('Enter')
    await page.locator('.n-dropdown-menu').getByText('删除灵感').waitFor()
    for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
    // The question about the last one may still be on its way out.
    await button(page.getByRole('dialog').filter({ hasText: title }), '确认删除').press('Enter')
    await focused(page).toMatch(next)
  }

  await choosePanel(page, '关系')
  await button(page, '新建关系').press('Enter')
  const dialog = page.getByRole('dialog', { name: '新建关系' })
  await dialog.getByRole('slider', { name: '关系强度' }).press('ArrowRight')
  await dialog.getByRole('textbox', { name: '另一方', exact: true }).press('Escape')
  await focused(page).toBe('新建关系')
  expect(studio.pageErrors).toEqual([])
})

test('neither Escape nor Enter nor a step back drops or changes what stands in a form', async () => {
  const { page, pageErrors } = await openStudio({ workspace: aPayload(), hasMotion: true })
  await button(page, '项目菜单').press('Enter')
  await page.locator('.n-dropdown-menu').getByText('编辑项目信息').waitFor()
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  const platform = field(page, '目标平台')
  const suggestion = page.getByText('起点中文网')
  await platform.focus()
  await suggestion.waitFor()
  await platform.press('Escape')
  await suggestion.waitFor({ state: 'hidden' })
  await platform.fill('起')
  await platform.fill('')
  await suggestion.waitFor()
  await platform.press('Enter')
  expect(await platform.inputValue()).toBe('')
  await button(page, '取消').press('Enter')
  await button(page, '放弃').press('Enter')
  await focused(page).toBe('项目菜单')
  // Each of the two dialogs gives the focus back once it has faded.
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)

  await button(page, '新建作品').press('Enter')
  await field(page, '作品名称').fill('夜航')
  await button(page, '下一步').press('Enter')
  await page.getByRole('radio', { name: '自定义' }).press('Space')
  await page.keyboard.type('海上悬疑')
  await button(page, '下一步').press('Enter')
  const premise = field(page, '故事前提')
  await premise.fill('灯塔熄灭之后')
  await page.evaluate(() => history.back())
  await button(page, '留下').press('Enter')
  await button(page, '留下').waitFor({ state: 'hidden' })
  expect(await premise.inputValue()).toBe('灯塔熄灭之后')
  await button(page, '我的作品').press('Enter')
  await button(page, '离开').press('Enter')
  await focused(page).toBe('我的作品')
  expect(pageErrors).toEqual([])
})

test('an author who clicks between two sentences writes on, and sees what comes of it', async () => {
  const textOf = (title: string) => Array.from({ length: 60 }, (_, at) => `<p>${title}第${at + 1}段。</p>`).join('')
  const chapters = ['甲', '乙'].map((title) => aChapter({ id: title, title, content: textOf(title) }))
  const inspirationEntries = Array.from({ length: 99 }, (_, at) => ({ id: `i${at}`, title: `灵感${at}` }))
  const studio = await openStudio({ workspace: aPayload({ chapters, inspirationEntries }), hasMotion: true })
  const { page, cloud } = studio
  const line = (text: string) => manuscript(studio).locator('p', { hasText: text })
  const inView = (element: Locator) =>
    expect.poll(async () => {
      const { y = 0 } = (await element.boundingBox()) ?? {}
      return y > 76 && y < 874
    })
  const leave = () => page.keyboard.press('Escape')
  await openChapter(studio, '甲')
  await line('第30段').click()
  await page.keyboard.press('End')
  const clicks: (() => Promise<unknown>)[] = [
    () => chooseFromMore(studio, '章节信息').then(leave),
    () => page.getByRole('button', { name: /^写作/ }).click().then(leave),
    () => page.locator('footer').click(),
    () => button(page, '新建分卷').click(),
    () => page.getByRole('treeitem', { name: /^第一卷/ }).click(),
    () =>
      page
        .getByRole('button', { name: /^上下文/ })
        .click()
        .then(leave),
    () => button(page, '新会话').click(),
    () => page.keyboard.press('Control+f').then(leave),
  ]
  for (const [at, click] of clicks.entries()) {
    await click()
    await page.getByRole('dialog').waitFor({ state: 'hidden' })
    await page.keyboard.type('，')
    await expect.poll(() => line('第30段').textContent()).toBe(`甲第30段。${'，'.repeat(at + 1)}`)
  }
  await button(page, '历史版本').click()
  await button(page, '保存当前版本').click()
  await shows(page, '已生成当前章节的历史版本快照')
  await leave()
  await line('第50段').click({ clickCount: 3 })
  await page.keyboard.type('空。')
  const devtools = await page.context().newCDPSession(page)
  for (const title of ['章节标题', '给创作助理的消息']) {
    await field(page, title).click()
    await devtools.send('Input.imeSetComposition', { text: 'ye', selectionStart: 2, selectionEnd: 2 })
    for (const click of clicks) await click()
    await page.keyboard.type('。')
    await expect.poll(() => field(page, title).inputValue()).toMatch(/ye。$/)
  }
  await page.keyboard.press('Control+A')
  await page.keyboard.press('Delete')
  await button(page, '右栏').click()
  // Nobody types in the very frame of his click.
  await manuscript(studio).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('夜')
  await line('空。夜').waitFor()
  await button(page, '右栏').click()
  await button(page, '历史版本').click()
  await button(page, '恢复此版本').first().click()
  await button(page, '确认恢复').click()
  await inView(line('甲第50段')).toBe(true)

  // Whoever has only read a chapter has it continued at its end.
  await page.getByRole('treeitem', { name: /^第一卷/ }).click()
  await clickChapter(studio, '乙')
  const edit = { name: 'edit_chapter', arguments: { operation: 'replace', search: '乙第9段', content: '第九段' } }
  cloud.queueReply('chapter-assistant', '<正文>\n船靠了岸。\n</正文>', { toolCalls: [edit] }, '改了一处。')
  await button(page, '续写').click()
  await page.keyboard.press('Enter')
  await button(page, '插入光标').click()
  await page.keyboard.type('灯灭了。')
  await inView(line('船靠了岸。灯灭了。')).toBe(true)
  expect(await manuscript(studio).locator('p').last().textContent()).toBe('船靠了岸。灯灭了。')
  await field(page, '给创作助理的消息').fill('改一处')
  await button(page, '发送').click()
  await button(page, '采纳').click()
  await inView(line('第九段')).toBe(true)
  expect(await button(page, '插入光标').count()).toBe(1)
  await line('第九段').click()
  await page.keyboard.press('End')
  await button(page, '发送').click()
  await page.getByText(/^\[续写\] 接在“.*第九段.*”后面，接着写一小段。$/).waitFor()

  await button(page, '返回工作台').click()
  await choosePanel(page, '灵感')
  const list = page.locator('main > .body')
  await list.evaluate((body) => body.scrollTo(0, 500))
  await choosePanel(page, '章节正文')
  await button(page, '返回工作台').click()
  await expect.poll(() => list.evaluate(({ scrollTop }) => scrollTop)).toBe(500)
  await button(page, '新建灵感').click()
  await field(page, '灵感标题').fill('钟声')
  await field(page, '灵感内容').fill('敲了十三下。')
  await save(page)
  await inView(card(page, '钟声')).toBe(true)
  expect(studio.pageErrors).toEqual([])
})

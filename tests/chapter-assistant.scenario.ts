import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { deferred } from '@shared/async/waits'
import { aChapter, aKnowledgeDocument, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import {
  clickChapter,
  expectText,
  manuscript,
  openChapter,
  storedBody,
  typeAtEnd,
  untilSaved,
} from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'

const TASK = 'chapter-assistant'
const READ = { name: 'read_chapter' }
const replace = (search: string, content: string) => ({
  name: 'edit_chapter',
  arguments: { operation: 'replace', search, content },
})

const requests = ({ cloud }: Studio) => cloud.requestsTo(({ taskType }) => taskType === TASK)
const sessionsOf = (studio: Studio) =>
  studio.query<{ id: string; messages_json: string }>('SELECT id, messages_json FROM assistant_sessions ORDER BY rowid')

async function ask({ page }: Studio, text: string): Promise<void> {
  await button(page, '发送').waitFor()
  await field(page, '给创作助理的消息').fill(text)
  await page.keyboard.press('Enter')
}

test('edits wait for the author, are stored with a version, and never go over newer text', async () => {
  const chapters = [aChapter({ content: '<p>雨停了。</p><p>船夫没有抬头。</p>' })]
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  await openChapter(studio, 'c1')
  studio.cloud.queueReply(
    TASK,
    { toolCalls: [READ] },
    { toolCalls: [replace('雨停了', '雨还在下'), replace('没有抬头', '抬起了头'), READ] },
    '改了**两处**。',
  )
  await typeAtEnd(studio, '灯亮')
  await ask(studio, '把气氛改得紧一些')
  await shown(studio.page, '两处')
  expect(requests(studio)[0]?.prompt).toContain('船夫没有抬头。灯亮')
  expect(requests(studio)[2]?.prompt).toContain('雨还在下。船夫抬起了头。灯亮')
  for (const card of ['读取当前章节', '编辑章节']) expect(await studio.page.getByText(card).count()).toBe(2)
  await studio.page.getByText('编辑章节').first().click()
  await shown(studio.page, '已提出修改，采纳之后才会写入正文。')
  const before = '<p>雨停了。</p><p>船夫没有抬头。灯亮</p>'
  expect(storedBody(studio, 'c1')).toBe(before)

  await expect.poll(() => sessionsOf(studio)).toHaveLength(1)
  await button(studio.page, '右栏').click()
  await button(studio.page, '右栏').click()
  await manuscript(studio).press('Control+End')
  // Whoever types on at once must not bring the old text back.
  await button(studio.page, '全部采纳').evaluate((accept: HTMLElement) => {
    accept.click()
    document.execCommand('insertText', false, '抢先')
  })
  await expectText(studio, '雨还在下。船夫抬起了头。灯亮')
  for (const text of ['雨停了。船夫没有抬头。灯亮', '雨停了。船夫没有抬头。']) {
    await studio.page.keyboard.press('Control+z')
    await expectText(studio, text)
  }
  for (const _step of [1, 2]) await studio.page.keyboard.press('Control+y')
  await expectText(studio, '雨还在下。船夫抬起了头。灯亮')
  await untilSaved(studio)
  await studio.killHost()
  expect(studio.query('SELECT content, word_count FROM chapters')).toEqual([
    { content: '<p>雨还在下。</p><p>船夫抬起了头。灯亮</p>', word_count: 15 },
  ])
  expect(studio.query('SELECT content FROM chapter_versions')).toEqual([{ content: before }])

  await studio.start()
  await openChapter(studio, 'c1')
  const { page } = studio
  await button(page, '历史会话').click()
  await page.getByRole('menuitem', { name: '把气氛改得紧一些' }).click()
  await shown(page, '两处')

  // The sample model answers a selection's action with an edit of its own.
  await manuscript(studio).getByText('雨还在下。').click({ clickCount: 3 })
  await page.getByRole('toolbar').getByText('润色').click()
  await shown(page, '[润色] 雨还在下。')
  await page.getByRole('region', { name: '待采纳的修改' }).getByText('【示例】').waitFor()
  await button(page, '发送').waitFor()
  await studio.killHost()
  await studio.start()
  await openChapter(studio, 'c1')
  await studio.page.getByRole('region', { name: '待采纳的修改' }).getByText('【示例】').waitFor()
  await manuscript(studio).click()
  await typeAtEnd(studio, 'x')
  await button(studio.page, '采纳').click()
  await expect.poll(() => storedBody(studio, 'c1')).toMatch(/【示例】.*<p>船夫抬起了头。灯亮x<\/p>$/)

  studio.cloud.queueReply(TASK, { toolCalls: [replace('没有的话', '新')] }, '已经改好了。')
  await ask(studio, '改掉它')
  await shown(studio.page, '修改没有提交成功，正文没有变。')
  expect(studio.pageErrors).toEqual([])
})

test('replies are inserted, stopped and refused, and a document keeps a conversation of its own', async () => {
  const workspace = aPayload(
    {
      chapters: [
        aChapter({ content: '<p>渡口</p>' }),
        aChapter({ id: 'c2', title: '第2章：盐市', content: '<p>盐市开张。</p>' }),
      ],
      chapterParallelDocuments: [aParallelDocument({ id: 'd1', skillName: '分镜表' })],
    },
    {
      knowledgeDocuments: [
        aKnowledgeDocument({ title: '渡口规矩', content: '渡口入夜只留一条船。', keywords: ['渡口'] }),
      ],
    },
  )
  const studio = await openStudio({ workspace })
  const { page, cloud } = studio
  await openChapter(studio, 'c1')
  await typeAtEnd(studio, '。')
  await expectText(studio, '渡口。')
  cloud.queueReply(
    TASK,
    '<正文>\n第一段。\n第二段。\n</正文>\n这样处理后，情绪全部落在动作上。',
    '灯灭了。',
    { stall: 'headers' },
    { status: 400, body: { error: { message: '内容被拒绝' } } },
  )
  await ask(studio, '渡口有什么规矩')
  await page.getByText(/^本次使用知识来源：.*《渡口规矩》/).waitFor()
  expect(await page.getByText('正文>').count()).toBe(0)
  await button(page, '插入光标').click()
  await expect.poll(() => storedBody(studio, 'c1')).toBe('<p>渡口。</p><p>第一段。</p><p>第二段。</p>')
  // The editor takes a step to the start back that comes right after the keyboard.
  const goHome = async () => {
    await manuscript(studio).press('Control+Home')
    return page.evaluate(() => getSelection()?.anchorNode?.textContent)
  }
  await expect.poll(goHome).toBe('渡口。')
  await button(page, '插入光标').click()
  await expect.poll(() => storedBody(studio, 'c1')).toMatch(/^<p>第一段。<.*渡口/)
  await manuscript(studio).press('Control+End')

  await clickChapter(studio, '第2章：盐市')
  await page.getByText('针对《第1章：开篇》').waitFor()
  await manuscript(studio).getByText('盐市开张。').click({ clickCount: 3 })
  for (const _time of [1, 2]) await button(page, '替换选区').click()
  await expectText(studio, '第一段。第二段。')
  await untilSaved(studio)
  expect(storedBody(studio, 'c2')).toBe('<p>第一段。</p><p>第二段。</p>')
  // He writes on elsewhere while he waits for other words.
  await manuscript(studio).getByText('第一段。').click({ clickCount: 3 })
  await ask(studio, '换个说法')
  await manuscript(studio).getByText('第二段。').click()
  await typeAtEnd(studio, '完')
  await button(page, '替换选区').click()
  await expectText(studio, '灯灭了。第二段。完')
  await clickChapter(studio, '第1章：开篇')
  await page.getByText('针对《第1章：开篇》').waitFor({ state: 'detached' })

  await button(page, '续写').click()
  await ask(studio, '')
  await cloud.waitForRequest(({ taskType }) => taskType === TASK, 3)
  await button(page, '问答').click()
  await button(page, '停止生成').click()
  await shown(page, '已停止生成')
  await ask(studio, '换个说法')
  await page.getByText(/^生成失败：.*内容被拒绝/).waitFor()

  const open = (documentId = '') => page.evaluate(`${APP_STORE}.selectChapterDocument('c1', '${documentId}')`)
  const rest = deferred<void>()
  const longReply = {
    text: '先让船夫开口，再写雨。',
    chunkSize: 4,
    afterChunks: 1,
    stall: 'body',
    until: rest.promise,
  } as const
  cloud.queueReply(TASK, longReply, '镜头够了。', '另存的回答。')
  await ask(studio, '下一段写什么？')
  await page.getByText('先让船夫').waitFor()
  await open('d1')
  await shown(page, '已载入拆分稿生成记录 · 分镜表')
  await ask(studio, '镜头够吗')
  await shown(page, '镜头够了。')
  expect(requests(studio).at(-1)?.prompt).not.toMatch(/已载入拆分稿|接着写一小段/)
  // What was asked beside the chapter is answered there, whatever is open meanwhile.
  rest.resolve()
  await expect.poll(() => sessionsOf(studio)[0]?.messages_json).toContain(longReply.text)
  // The main texts share one conversation.
  await page.evaluate(`${APP_STORE}.selectChapter('c2')`)
  await shown(page, '[续写] 顺着正文的结尾，接着写一小段。')
  await shown(page, longReply.text)

  const stored = sessionsOf(studio)[1]!
  expect(stored.id).toBe('chapter-assistant:parallel:p1:d1')
  const damaged = { ...stored, messages_json: stored.messages_json.slice(0, -1) }
  const db = openDatabase(join(studio.userDataDir, 'data', 'workspace.db'))
  db.prepare('UPDATE assistant_sessions SET messages_json = @messages_json WHERE id = @id').run(damaged)
  db.close()
  await open('d1')
  await page.getByText('历史会话读取失败').waitFor()
  await ask(studio, '还在吗')
  await expect.poll(() => sessionsOf(studio)[2]?.messages_json).toContain('另存的回答。')
  expect(sessionsOf(studio)[1]).toEqual(damaged)
  expect(studio.pageErrors).toEqual([])
})

test('an edit changes the words where the author has selected them, also in a document', async () => {
  const content = '<p>灯灭了。</p><p>雨停了。</p><p>灯灭了。</p><p>没有人说话。</p>'
  const workspace = aPayload(
    {
      chapters: [aChapter({ content })],
      chapterParallelDocuments: [aParallelDocument({ id: 'd1', skillName: '分镜表', content })],
    },
    { projects: [aProject({ projectKind: 'short-drama' })] },
  )
  const studio = await openStudio({ workspace })
  const { page, cloud } = studio
  const edited = content.replace(/灯灭了(?=。<\/p><p>没)/, '灯还亮着')
  const storedDocument = () =>
    studio.query<{ content: string }>('SELECT content FROM chapter_parallel_documents')[0]?.content

  await openChapter(studio, 'c1')
  cloud.queueReply(TASK, { toolCalls: [replace('灯灭了。', '灯还亮着。')] }, '正文改好了。')
  await manuscript(studio).getByText('灯灭了。').last().click({ clickCount: 3 })
  await page.getByRole('toolbar').getByText('润色').click()
  await shown(page, '正文改好了。')
  await button(page, '采纳').click()
  await expect.poll(() => storedBody(studio, 'c1')).not.toBe(content)
  expect(storedBody(studio, 'c1')).toBe(edited)

  await page.evaluate(`${APP_STORE}.selectChapterDocument('c1', 'd1')`)
  await shown(page, '已载入拆分稿生成记录 · 分镜表')
  cloud.queueReply(TASK, { toolCalls: [replace('灯灭了。', '灯还亮着。')] }, '文档改好了。')
  await manuscript(studio).getByText('灯灭了。').last().click({ clickCount: 3 })
  await ask(studio, '把选中的这句改一改')
  await shown(page, '文档改好了。')
  await button(page, '采纳').click()
  await expect.poll(storedDocument).toBe(edited)
  expect(storedBody(studio, 'c1')).toBe(edited)
  // The message has a history of its own. Without a field that has the keyboard, the last change is taken back.
  await field(page, '给创作助理的消息').pressSequentially('好')
  for (const _step of [1, 2, 3]) await page.keyboard.press('Control+z')
  await expect.poll(() => field(page, '给创作助理的消息').inputValue()).toBe('')
  await button(page, '右栏').focus()
  await expectText(studio, '灯灭了。雨停了。灯还亮着。没有人说话。')
  await page.keyboard.press('Control+z')
  await expect.poll(storedDocument).toBe(content)
  expect(studio.pageErrors).toEqual([])
})

test('an opening that is taken back gives way to the next one, and the version that its author chooses stands alone', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: [aChapter({ content: '' })] }) })
  const { page, cloud } = studio
  async function answered(content: string, press: () => Promise<void>): Promise<void> {
    const call = { name: 'edit_chapter', arguments: { operation: 'append', content } }
    cloud.queueReply(TASK, { toolCalls: [call] }, `写好：${content}`)
    await press()
    await shown(page, `写好：${content}`)
    await button(page, '发送').waitFor()
  }
  const askAnew = () => button(page, '重新生成').last().click()
  await openChapter(studio, 'c1')
  await answered('雨停了。', () => ask(studio, '写开头'))
  await button(page, '全部采纳').click()
  await expectText(studio, '雨停了。')
  await manuscript(studio).press('Control+z')
  await expectText(studio, '')
  await answered('雪停了。', askAnew)
  await button(page, '全部采纳').click()
  await expect.poll(() => storedBody(studio, 'c1')).toBe('<p>雪停了。</p>')
  expect(studio.query('SELECT content FROM chapter_versions')).toContainEqual({ content: '<p>雨停了。</p>' })
  await page.getByText('编辑章节').first().click()
  await shown(page, '雨停了。')

  await answered('他走了。', () => ask(studio, '接着写'))
  await answered('她走了。', askAnew)
  await button(page, '采纳').first().click()
  await expectText(studio, '雪停了。他走了。')
  await button(page, '全部采纳').click()
  await shown(page, '1 条会替换后来改过的文字，请查看后逐条采纳')
  await expectText(studio, '雪停了。他走了。')
  expect(studio.pageErrors).toEqual([])
})

test('a question and what has come of its answer outlast a studio that ends while it is written', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: [aChapter({ content: '<p>渡口</p>' })] }) })
  await openChapter(studio, 'c1')
  studio.cloud.queueReply(TASK, { text: '先让船夫开口，再写雨。', chunkSize: 4, afterChunks: 2, stall: 'body' })
  await ask(studio, '下一段写什么？')
  await studio.page.getByText('先让船夫').waitFor()
  await expect.poll(() => sessionsOf(studio)[0]?.messages_json).toContain('先让船夫')
  await studio.killHost()

  await studio.start()
  await openChapter(studio, 'c1')
  await button(studio.page, '历史会话').click()
  await studio.page.getByRole('menuitem', { name: '下一段写什么？' }).click()
  await studio.page.getByText('先让船夫').waitFor()
  expect(studio.pageErrors).toEqual([])
})

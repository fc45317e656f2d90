import { aChapter, aCharacter, anOutlineItem, aPayload, aVolume } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import { chapterRow, clickChapter, openChapter, untilSaved } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { aDrama } from './harness/review'
import { openTeam, publishEpisodes, shareWork } from './harness/team'
import { choosePanel, save, shows } from './harness/workbench'

const units = ['夜审', '旧账', '哑巴', '船票'].map((name, at) => ({
  title: `第${at + 1}集：${name}`,
  summary: `旧计划：${name}。`,
}))
const drama = () =>
  aPayload(
    {
      characters: [aCharacter({ name: '沈栀', description: '女主角' })],
      outlineVolumes: [aVolume({ id: 'v1', title: '第一部分' })],
      outlineItems: units.map((unit, at) => anOutlineItem({ id: `o${at + 1}`, ...unit })),
      chapters: units.map((unit, at) => aChapter({ id: `c${at + 1}`, outlineItemId: `o${at + 1}`, ...unit })),
    },
    { projects: [aDrama()] },
  )

async function openPlan({ page }: Studio) {
  await button(page, '返回工作台').click()
  await choosePanel(page, '集纲')
}

/** Both have the drama open. */
async function twoAtWork() {
  const { addStudio } = await openTeam()
  const a = await addStudio({ workspace: drama() })
  const b = await addStudio()
  await shareWork(a, [b])
  for (const studio of [a, b]) {
    await studio.reload()
    await openChapter(studio, 'c1')
  }
  return [a, b] as const
}

async function change({ page }: Studio, name: string, label: string, text: string) {
  await page.getByRole('option').filter({ hasText: name }).first().dblclick()
  await field(page, label).fill(text)
  await save(page)
}

async function write(studio: Studio, title: string, text: string) {
  await clickChapter(studio, title)
  await studio.page.keyboard.insertText(text)
  await untilSaved(studio)
}

it('who was away finds the plan that his teammates have moved and written', async () => {
  const [a, b] = await twoAtWork()
  await write(b, '第4集：船票', '4-1 日 内 船舱')
  await b.quit()

  await button(a.page, '返回工作台').click()
  await choosePanel(a.page, '集纲')
  await a.page.getByRole('option').filter({ hasText: '哑巴' }).first().click()
  await a.page.keyboard.press('Alt+ArrowUp')
  await change(a, '哑巴', '节点标题', '第2集：哑巴')
  await change(a, '旧账', '节点标题', '第3集：旧账')
  await change(a, '哑巴', '剧情描述', '收信人是林晚自己。')
  await button(a.page, '在本分组新增节点').click()
  await field(a.page, '节点标题').fill('第3集：灯塔')
  await field(a.page, '剧情描述').fill('灯塔的灯忽然亮了。')
  await save(a.page)
  await openChapter(a, 'c1')
  await write(a, '第2集：哑巴', '2-1 夜 外 渡口')
  await publishEpisodes(a.page)

  await b.start()
  await b.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })
  const titles = ['第1集：夜审', '第2集：哑巴', '第3集：灯塔', '第4集：旧账', '第5集：船票']
  for (const studio of [a, b])
    for (const table of ['chapters', 'outline_items'])
      expect(studio.query(`SELECT title FROM ${table} ORDER BY sort_order`)).toEqual(titles.map((title) => ({ title })))
  expect(b.query('SELECT summary FROM outline_items WHERE id = ?', 'o3')).toEqual([{ summary: '收信人是林晚自己。' }])
  expect(b.query('SELECT content FROM chapters WHERE id = ?', 'c4')).toEqual([{ content: '<p>5-1 日 内 船舱</p>' }])
})

it('who is writing hears that the lead has another name, and sees the conflict of an episode that was added', async () => {
  const [a, b] = await twoAtWork()
  await button(a.page, '返回工作台').click()
  await choosePanel(a.page, '角色图鉴')
  await a.page.getByText('沈栀', { exact: true }).first().click()
  await field(a.page, '角色名称').fill('沈知意')
  await Promise.all([shows(b.page, '“沈栀 → 沈知意”已在别处改名'), save(a.page)])

  await choosePanel(a.page, '集纲')
  await button(a.page, '在本分组新增节点').click()
  await field(a.page, '剧情描述').fill('核心冲突：沈知意要上船，船票在仇人手里。')
  await save(a.page)
  await openChapter(a, 'c1')
  // Its plan stays, and so does its number: a blank episode takes its place at once.
  await chapterRow(a, '第3集：哑巴').click({ button: 'right' })
  await a.page.locator('.n-dropdown-option').getByText('删除分集').click()
  await save(a.page, '确认删除')
  await publishEpisodes(a.page)
  await button(b.page, '返回工作台').click()
  await choosePanel(b.page, '集纲')
  const added = b.page.getByRole('option').filter({ hasText: '第5集' })
  await added.getByText('沈知意要上船，船票在仇人手里。', { exact: true }).waitFor()
})

it('who plans an episode anew and who writes it meanwhile both hear that the script follows another plot', async () => {
  const [a, b] = await twoAtWork()
  await write(b, '第4集：船票', '4-1 日 内 船舱')
  await button(a.page, '返回工作台').click()
  await choosePanel(a.page, '集纲')
  await change(a, '船票', '剧情描述', '收信人没有回来。')
  await openChapter(a, 'c1')
  const notice = '“第4集：船票”的剧情改过，而正文是按原来的剧情写的'
  await Promise.all([shows(b.page, notice), publishEpisodes(a.page)])
  await Promise.all([shows(a.page, notice), publishEpisodes(b.page)])
})

it('all see one plot of an episode, whoever has told it, and also once it is written', async () => {
  const [a, b] = await twoAtWork()
  const isToldToBoth = async (plot: string) => {
    for (const studio of [a, b]) {
      await openPlan(studio)
      await studio.page.getByRole('option').filter({ hasText: '船票' }).getByText(plot).first().waitFor()
    }
  }
  await write(b, '第4集：船票', '4-1 日 内 船舱')
  await openPlan(b)
  await change(b, '船票', '剧情描述', '林晚在船舱里找到船票。')
  await openPlan(a)
  await change(a, '船票', '剧情描述', '收信人没有回来。')
  await openChapter(a, 'c1')
  await Promise.all([shows(b.page, '本机原来的内容在“同步日志”里'), publishEpisodes(a.page)])
  await openChapter(b, 'c1')
  await publishEpisodes(b.page)
  await isToldToBoth('收信人没有回来。')

  await change(a, '船票', '剧情描述', '船票是假的，船也不开。')
  await openChapter(a, 'c1')
  await openChapter(b, 'c1')
  await Promise.all([shows(b.page, '“第4集：船票”的剧情改过'), publishEpisodes(a.page)])
  await isToldToBoth('船票是假的，船也不开。')
})

it('who has decided about a plot in the studio finds no difference among his works', async () => {
  const [a, b] = await twoAtWork()
  for (const [studio, plot] of [
    [b, '乙的船票。'],
    [a, '收信人没有回来。'],
  ] as const) {
    await openPlan(studio)
    await change(studio, '船票', '剧情描述', plot)
    await openChapter(studio, 'c4')
  }
  await Promise.all([shows(b.page, '在本机和团队版里都有改动'), publishEpisodes(a.page)])
  await button(b.page, '正文有版本冲突，点此处理').click()
  await button(b.page, '采用团队云正文').click()
  await shows(b.page, '已采用团队云正文')
  await button(b.page, '返回工作台').click()
  await button(b.page, '返回我的作品').click()
  await shows(b.page, '团队云正常')
})

it('what is kept of an episode that a teammate has deleted holds up nobody', async () => {
  const [a, b] = await twoAtWork()
  await write(a, '第3集：哑巴', '3-1 日 内 船舱')
  await publishEpisodes(a.page)
  await chapterRow(b, '第3集：哑巴').click({ button: 'right' })
  await b.page.locator('.n-dropdown-option').getByText('删除分集').click()
  await save(b.page, '确认删除')
  await openPlan(b)
  await b.page.getByRole('option').filter({ hasText: '哑巴' }).first().click({ button: 'right' })
  await b.page.locator('.n-dropdown-option').getByText('删除').click()
  await save(b.page, '确认删除')

  await a.call('pauseWorkspaceCloudSync', { projectId: 'p1' })
  await openPlan(a)
  await button(a.page, '在本分组新增节点').click()
  await field(a.page, '节点标题').fill('第5集：灯塔')
  await field(a.page, '剧情描述').fill('灯塔的灯忽然亮了。')
  await save(a.page)
  await openChapter(b, 'c1')
  await publishEpisodes(b.page)
  await Promise.all([
    shows(a.page, '本机的正文作为“冲突副本”留在章节列表里'),
    a.call('resumeWorkspaceCloudSync', { projectId: 'p1' }),
  ])
  await openChapter(a, 'c1')
  await publishEpisodes(a.page)
  await chapterRow(b, '第4集：灯塔').waitFor()
})

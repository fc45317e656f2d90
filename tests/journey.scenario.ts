// One story on its way through the whole studio, by an author's clicks: from a novel in the library to an episode with an
// upright video, and on to a team that goes on writing it. What the author has chosen is read in the requests and orders.
import { writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { LocalCloud } from '@local-cloud/start'
import { VIDEO_TASKS_PATH } from '@main/cloud/tasks/status-reads'
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Studio } from './harness'
import { answerQuestion, openRecord, storedImages } from './harness/assets'
import { canvasPage } from './harness/canvas'
import { clickChapter, manuscript, readyToWrite, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { findLoggedSecrets } from './harness/logs'
import { closeTask, taskPanel } from './harness/long-text-pages'
import { openTeam, publishEpisodes, TEAM_MEMBERS } from './harness/team'
import { openWeb } from './harness/web'
import { card, choosePanel, save } from './harness/workbench'

const NOVEL = [...'一二三四五六七八'].map((digit) => `第一百零${digit}章 夜航\n沈舟第${digit}次上了灯船。\n`).join('')
const DRAMA = '灯船｜80集改编'
const EPISODE = '第2集：新分集'

const work = (page: Page) => page.getByRole('article', { name: DRAMA })
const episode = (page: Page, number: number) => page.getByRole('article', { name: `第${number}集`, exact: true })
const material = (page: Page, episodes: string) =>
  page.getByRole('region', { name: `第${episodes}集的组级素材`, exact: true })

/** Which chapters of the novel each request of this kind was given. */
const OUTLINES = 'short-drama-fusion-outline-batch'

const chaptersSent = (cloud: LocalCloud, task: string) =>
  cloud
    .requestsTo(({ taskType }) => taskType === task)
    .map(({ prompt }) => [...new Set(prompt.match(/(?<=沈舟第).(?=次上了灯船)/g))].join(''))

async function chooseInMenu(page: Page, entry: string): Promise<void> {
  await work(page).getByRole('button', { name: '项目菜单' }).click()
  await page.locator('.n-dropdown-menu').getByText(entry, { exact: true }).click()
}

async function importNovel(studio: Studio): Promise<void> {
  const { page } = studio
  const file = join(studio.filesDir, '灯船.txt')
  await writeFile(file, NOVEL)
  await button(page, '拆书知识库').click()
  await button(page, '批量导入').first().click()
  await studio.chooseFiles([file], () => button(page, '选择文件').click())
  await button(page, '开始导入').click()
  await button(page, '完成').click()
}

/** A new author has no project yet, and gets the one that the cards go into. */
async function adaptNovel(page: Page): Promise<void> {
  const press = async (name: string) => {
    await button(page, name).click()
    await taskPanel(page).waitFor()
    await closeTask(page)
  }
  const openStep = (name: string) =>
    page.getByRole('navigation', { name: '改编步骤' }).getByRole('button', { name }).click()
  await button(page, '改编拆书').click()
  await field(page, '主角名字').fill('沈舟')
  await press('开始改编拆书')
  await press('确认阶段，拆出剧情卡')
  await button(page, '确认剧情卡').click()
  await openStep('角色与关系')
  await button(page, '确认角色与关系').click()
  await openStep('进入融合开书')
  await button(page.locator('.completion'), '进入融合开书').click()
  await shown(page, '已创建 80 集融合开书项目。')
}

async function planEpisodes(page: Page, cloud: LocalCloud, episodes: string): Promise<void> {
  const before = chaptersSent(cloud, OUTLINES).length
  await material(page, episodes).getByRole('button', { name: '生成本组集纲' }).click()
  await button(page, '生成集纲').last().click()
  // The message of an earlier time may still be on show.
  await expect.poll(() => chaptersSent(cloud, OUTLINES)).toHaveLength(before + 1)
  await button(page, '停止').waitFor({ state: 'hidden' })
  await shown(page, `第${episodes}集集纲已生成。`)
}

/** The first card moves on to later episodes once it has been planned with, and another one takes its place. */
async function writeFirstEpisode(page: Page, cloud: LocalCloud): Promise<void> {
  const placeFirst = (plotCard: string) =>
    page.getByRole('region', { name: '待选区' }).getByText(plotCard, { exact: true }).first().dragTo(episode(page, 1))
  await placeFirst('示例剧情卡1')
  await planEpisodes(page, cloud, '1-10')
  await button(episode(page, 1), '覆盖第1集 示例剧情卡1').press('Control+c')
  await material(page, '21-30').getByRole('button').first().press('Control+v')
  await placeFirst('示例剧情卡2')
  await planEpisodes(page, cloud, '21-30')
  await planEpisodes(page, cloud, '1-10')
  expect(chaptersSent(cloud, OUTLINES)).toEqual(['一', '一', '二'])

  await button(episode(page, 1), '同步集纲').click()
  await button(episode(page, 1), '生成正文').click()
  await button(episode(page, 1), '写入正文').click()
  await shown(page, '第1集剧本已确认并写入正式正文。')
  expect(chaptersSent(cloud, 'short-drama-fusion-script')).toEqual(['二'])
  await button(page, '工作台').click()
}

async function draftAndReview(studio: Studio): Promise<void> {
  const { page } = studio
  await button(page, '继续创作').click()
  await readyToWrite(studio)
  await page.getByRole('treeitem', { name: '新增分集' }).first().click()
  await button(page, '生成剧本').click()
  await button(page, '开始生成').click()
  await button(page, '回到正文').click()
  await page.getByRole('tab', { name: '审阅' }).click()
  await button(page, '配置审阅').click()
  await button(page, '开始审阅').click()
  await button(page, '采纳').first().click()
  await manuscript(studio).getByText('（示例改写）').first().waitFor()
}

/** Leaves the panel open that lists the asset. */
async function extract(page: Page, name: string): Promise<void> {
  await page.getByRole('tab', { name: '资产' }).click()
  const missing = page.getByRole('tabpanel', { name: '资产' }).getByRole('listitem').filter({ hasText: name })
  await button(missing.first(), '定向补漏').click()
  await button(page, '定位正文').click()
  await button(page, '开始提取').click()
  await taskPanel(page).getByText('· 已入库').waitFor()
  await closeTask(page)
  await card(page, name).waitFor()
}

async function giveLooksAndVoice(page: Page, name: string): Promise<void> {
  await button(page, '启用云端作图专线').click()
  await openRecord(page, name)
  await button(page, '生成基础候选').click()
  await page.getByText('当前封面候选').waitFor()
  await button(page, '确定当前封面为基础形象').click()
  await page.getByRole('tab', { name: '形象版本', exact: true }).click()
  await button(page, '添加形象版本').click()
  await field(page, '形象名称').last().fill('冬装')
  await button(page, '生成所有还没有图片的形象').click()
  await shown(page, '已生成全部 1 个未生成状态')
  await page.getByRole('tab', { name: '声音', exact: true }).click()
  await button(page, '生成角色声音').click()
  await shown(page, '角色声音已生成并保存')
  await save(page)
}

async function chooseSecondLook(page: Page, name: string): Promise<void> {
  await page.getByRole('tab', { name: '资产' }).click()
  const asset = page.getByRole('tabpanel', { name: '资产' }).getByRole('article', { name })
  // The panel's first look at the storyboard chooses a segment, and a choice begun before that is refused.
  await page.getByText(/^已对上：/).waitFor()
  await button(asset, '下一张角色图片').click()
  await button(asset, '设当前图为参考').click()
  await save(page)
}

async function makeVideo(studio: Studio, cloud: LocalCloud): Promise<void> {
  const { page } = studio
  await button(page, '拆分剧本').click()
  await page.getByRole('dialog').getByLabel('片段数量').fill('2')
  await page.getByRole('dialog').getByText('竖屏', { exact: true }).click()
  await button(page, '开始拆分').click()
  await page.getByText(/^软校验完成/).waitFor()
  await chooseSecondLook(page, '林晚')
  await button(page, '本集制作').click()
  await shown(page, '砚舟画布 已打开；画布项目和工作流由本机保存')
  await button(page, '注入画布').click()
  await page.getByText('已注入并保存 2 个视频节点，带入').waitFor()
  const canvas = await canvasPage(studio)
  await canvas.getByText(/^视频 1 · /).click()
  await shown(canvas, '9:16 · 15 秒（分镜 30 秒）')
  await shown(canvas, '林晚 · 冬装')
  await canvas.getByRole('button', { name: '生成', exact: true }).click()
  await canvas.getByRole('button', { name: '在文件夹中显示' }).waitFor()

  const orders = cloud.requestsTo(({ method, path }) => method === 'POST' && path === VIDEO_TASKS_PATH)
  const references = [{ kind: 'image' }, { kind: 'audio' }]
  expect(orders).toMatchObject([{ body: { ratio: '9:16', duration: 15, references } }])
  const [picture] = cloud.requestsTo('/api/desktop/canvas-pro/api/upload')
  const [, winter = ''] = storedImages(studio, ASSET_KINDS.character, '林晚')
  expect(picture?.form.get('file')).toMatchObject({ name: basename(winter) })
}

/** The work leaves the studio in an archive, and comes back out of it. */
async function moveThroughArchive(studio: Studio): Promise<void> {
  const { page } = studio
  const archive = join(studio.filesDir, '灯船.pvan')
  await choosePanel(page, '项目设置')
  await button(page, '导出项目归档').click()
  await studio.choosePath(archive)
  await shown(page, '项目归档包已导出')
  await button(page, '返回我的作品').click()
  await chooseInMenu(page, '删除项目')
  await answerQuestion(page, '确认删除')
  await work(page).waitFor({ state: 'detached' })
  await studio.chooseFiles([archive], () => button(page, '导入').click())
  await button(page, '开始导入').click()
  await shown(page, '项目归档包已导入')
  await button(page, '返回我的作品').click()
}

/** On another machine, or in a browser. */
async function goOnWriting(place: Pick<Studio, 'page'>, text: string): Promise<void> {
  const { page } = place
  await button(page, '打开').click()
  await choosePanel(page, '角色图鉴')
  await card(page, '林晚').getByText('有声音').waitFor()
  const picture = card(page, '林晚').locator('img')
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0)
  await choosePanel(page, '分集正文')
  await page.getByRole('treeitem', { name: '自动分镜' }).waitFor()
  await clickChapter(place, EPISODE)
  await typeAtEnd(place, text)
  await untilSaved(place)
  await publishEpisodes(page)
}

test('a novel becomes an episode with a video, and a team goes on with it', async () => {
  const { cloud, dataDir, addStudio } = await openTeam()
  const { openBrowser } = await openWeb({ cloud })
  const author = await addStudio()
  const { page } = author
  await importNovel(author)
  await adaptNovel(page)
  await writeFirstEpisode(page, cloud)

  await draftAndReview(author)
  for (const name of ['渡口', '林晚']) {
    await extract(page, name)
    if (name === '林晚') await giveLooksAndVoice(page, name)
    await choosePanel(page, '分集正文')
  }
  await makeVideo(author, cloud)

  await button(page, '返回工作台').click()
  await moveThroughArchive(author)
  await chooseInMenu(page, '加入团队云')
  await button(page, '加入并开始同步').click()
  await work(page).getByText('团队云正常').waitFor()

  const second = await addStudio()
  await goOnWriting(second, '灯灭')
  const { openTab, errors } = await openBrowser(TEAM_MEMBERS[2])
  await goOnWriting({ page: await openTab() }, '幕落')
  await work(page).getByText(DRAMA).first().click()
  await choosePanel(page, '分集正文')
  await clickChapter(author, EPISODE)
  await manuscript(author).getByText('灯灭幕落').waitFor()
  expect([...author.pageErrors, ...second.pageErrors, ...errors]).toEqual([])
  expect(await findLoggedSecrets(cloud, [author, second], dataDir)).toEqual([])
})

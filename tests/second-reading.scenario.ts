import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, createBlankProject, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { chaptersOf, closeTask, extractAll, pressInTask, taskShows } from './harness/long-text-pages'
import { closeReview, reviewDialog } from './harness/reviews'
import { openTeam } from './harness/team'
import { openWeb } from './harness/web'
import { card, choosePanel, openPanel, shows } from './harness/workbench'

const CORRECTED = { role: '女主', description: '雾港报社记者，追查沉船案十年，左眉有疤，认死理。' }

test('who reads the book again finds the author’s words, and brings back nothing that he has deleted', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: chaptersOf(['渡口起雾。', '雾还没散。']) }) })
  const { page } = studio
  const scenes = () => studio.query('SELECT name FROM scene_locations')
  const cast = () => studio.query<typeof CORRECTED>('SELECT role, description FROM characters')
  async function writeChapter(text: string) {
    await page.evaluate(`void ${APP_STORE}.updateChapterContent('<p>${text}</p>', ${APP_STORE}.createChapter())`)
    await page.evaluate(`${APP_STORE}.flushChapterMutations()`)
    await page.evaluate(`${APP_STORE}.persistWorkspace()`)
    await choosePanel(page, '角色图鉴')
  }

  await openPanel(studio, '雾港来信', '角色图鉴')
  await extractAll(page)
  for (const kind of ['角色', '场景', '道具']) await taskShows(page, `${kind} · 已入库`)
  await closeTask(page)
  await card(page, '示例人物').waitFor()
  await page.evaluate(`${APP_STORE}.updateCharacter(${APP_STORE}.characters[0].id, ${JSON.stringify(CORRECTED)})`)
  await page.evaluate(`${APP_STORE}.deleteSceneLocation(${APP_STORE}.sceneLocations[0].id)`)
  await writeChapter('这一夜没有船。')

  await extractAll(page)
  await taskShows(page, '场景 · 1 项待审核')
  await closeReview(page, '完成审核')
  await pressInTask(page, '前往场景图鉴')
  const place = reviewDialog(page).getByRole('article', { name: '示例场景' })
  await place.getByText('图鉴里删除过它，所以没有勾选。').waitFor()
  await closeReview(page, '完成审核')
  expect(scenes()).toEqual([])
  expect(cast()).toEqual([{ role: '女主', description: expect.stringContaining(CORRECTED.description) }])

  const before = cast()
  await writeChapter('船又来了。')
  await button(page, '资产拆解').click()
  await shows(page, '默认线路')
  await button(page, '开始拆解').click()
  await shows(page, '在图鉴里删除过，已先忽略：示例场景')
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  expect([scenes(), cast()]).toEqual([[], before])
  await page.keyboard.press('Escape')

  const threads = ['缺角的印', '空引的来历'].map((title) => ({ title, description: '谁留下的？', tags: [] }))
  const person = (name: string) => ({ name, role: '配角', description: `${name}的来历。`, tags: [] })
  const opening = {
    workflowDocuments: { task_plan: '先写空引。', novel_setting: '江上只认盐引。' },
    outlineItems: [{ title: '第9章：空引', conflict: '查还是不查', summary: '她查到一张空引。' }],
    chapters: [{ outlineTitle: '第9章：空引', title: '第9章：空引', summary: '她查到一张空引。' }],
    characters: ['孟七', '周屿'].map(person),
    organizations: [{ name: '盐帮', type: '帮派', description: '控制江面。', motto: '' }],
    plotThreads: threads.map((thread) => ({ ...thread, openedInChapterTitle: '' })),
  }
  const supplement = async () => {
    studio.cloud.queueReply('story-opening', { json: opening })
    await choosePanel(page, '开书资料')
    await button(page, '补齐开书资料').click()
  }
  const idOf = (list: string, name: string) =>
    `${APP_STORE}.${list}.find((one) => (one.name ?? one.title) === '${name}').id`
  await supplement()
  await shows(page, '已补齐开书资料')
  await page.evaluate(`${APP_STORE}.deleteCharacter(${idOf('characters', '孟七')})`)
  await page.evaluate(`${APP_STORE}.updateCharacter(${idOf('characters', '周屿')}, { name: '周淮' })`)
  await page.evaluate(`${APP_STORE}.deleteOrganization(${idOf('organizations', '盐帮')})`)
  await page.evaluate(`${APP_STORE}.deletePlotThread(${idOf('plotThreads', '缺角的印')})`)
  await page.evaluate(`${APP_STORE}.updatePlotThread(${idOf('plotThreads', '空引的来历')}, { title: '谁开的空引' })`)
  const held = () =>
    page.evaluate(
      `[${APP_STORE}.characters, ${APP_STORE}.organizations, ${APP_STORE}.plotThreads].map((list) => list.map((one) => one.name ?? one.title))`,
    )
  const corrected = await held()
  await supplement()
  await shows(page, '你删除过的没有再写入：孟七、盐帮、缺角的印')
  expect(await held()).toEqual(corrected)
  expect(studio.pageErrors).toEqual([])
})

test('in a browser, too, a second reading of the whole text leaves what the author has corrected and deleted', async () => {
  const { openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '雾港来信')
  await shown(page, '作品概览')
  const inStore = <Value>(expression: string) => page.evaluate<Value>(`${APP_STORE}.${expression}`)
  async function writeChapter(text: string) {
    await page.evaluate(`void ${APP_STORE}.updateChapterContent('<p>${text}</p>', ${APP_STORE}.createChapter())`)
    await inStore('flushChapterMutations()')
    await inStore('persistWorkspace()')
  }
  async function extract(panel: string) {
    await choosePanel(page, panel)
    await extractAll(page)
    await reviewDialog(page).getByRole('button', { name: '完成审核' }).and(page.locator(':enabled')).waitFor()
  }

  await writeChapter('渡口起雾。')
  await extract('角色图鉴')
  await closeReview(page, '完成审核')
  await extract('道具图谱')
  await closeReview(page, '完成审核')
  const corrected = { ...CORRECTED, tags: [{ label: '左撇子' }] }
  await inStore(`updateCharacter(${APP_STORE}.characters[0].id, ${JSON.stringify(corrected)})`)
  await inStore(`deletePropItem(${APP_STORE}.propItems[0].id)`)
  await writeChapter('这一夜没有船。')

  await extract('道具图谱')
  const prop = reviewDialog(page).getByRole('article', { name: '渡口起雾' })
  await prop.getByText('图鉴里删除过它，所以没有勾选。').waitFor()
  await closeReview(page, '完成审核')
  await extract('角色图鉴')
  await closeReview(page, '完成审核')
  expect(await inStore('propItems.map(({ name }) => name)')).not.toContain('渡口起雾')
  const [character, ...others] = await inStore<(typeof corrected)[]>('characters')
  expect([character, others]).toMatchObject([
    { role: '女主', tags: expect.not.arrayContaining([{ label: '示例' }]) },
    [],
  ])
  expect(character?.description).toContain(CORRECTED.description)
  expect(errors).toEqual([])
})

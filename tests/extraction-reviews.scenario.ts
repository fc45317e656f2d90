import { aChapter, aCharacter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { aFoundAppearance, aFoundCharacter, aFoundProp, aFoundScene, aReviewableView } from '@shared/testing/extraction'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { answerQuestion } from './harness/assets'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { chaptersOf, closeTask, openExtraction, taskPanel, taskShows } from './harness/long-text-pages'
import { closeReview, detachReviewFromRun, publishView, reviewDialog, storedDrafts } from './harness/reviews'
import { card, choosePanel, openPanel, pressOnCard } from './harness/workbench'

const names = (studio: Studio, table: string) =>
  studio.query<{ name: string }>(`SELECT name FROM ${table}`).map(({ name }) => name)

test('each panel extracts the sample, has it reviewed beside its namesake, and later reads only what has changed', async () => {
  const chapters = chaptersOf(['黄铜罗盘指向灯塔。', '潮水漫过了第三级石阶。', '天亮前，信到了。'])
  const namesakes = normalizeWorkspacePayload({
    projects: [aProject()],
    workspaces: {
      p1: {
        ...aWorkspace({ chapters, characters: [aCharacter({ name: '示例人物' })] }),
        sceneLocations: [{ id: 'scene', name: '示例场景' }],
        propItems: [{ id: 'prop', name: '示例道具' }],
      },
    },
  })
  const studio = await openStudio({ workspace: namesakes })
  async function extract(mode: string) {
    await openExtraction(studio.page, mode)
    await studio.page.getByRole('checkbox', { name: '同时提取角色、场景和道具' }).click()
    await button(studio.page, '开始提取').click()
  }
  async function review(sample: string) {
    await reviewDialog(studio.page).getByRole('article', { name: sample }).first().waitFor()
    await closeReview(studio.page, '完成审核')
  }

  await openPanel(studio, '雾港来信', '角色图鉴')
  for (const [panel, sample] of [
    ['角色图鉴', '示例人物'],
    ['场景图谱', '示例场景'],
    ['道具图谱', '示例道具'],
  ] as const) {
    await choosePanel(studio.page, panel)
    await studio.page.getByRole('heading', { name: panel }).waitFor()
    await extract('全文提取')
    await review(sample)
    await taskPanel(studio.page).getByText('· 已入库').waitFor()
    await closeTask(studio.page)
  }

  await studio.restart()
  expect(names(studio, 'characters')).toEqual(['示例人物'])
  expect(names(studio, 'prop_items')).toEqual(['示例道具'])
  await openPanel(studio, '雾港来信', '道具图谱')
  await extract('新增或改动')
  await shown(studio.page, '没有新增或改动过的正文需要提取')
  expect(await storedDrafts(studio.page)).toEqual({})

  await studio.page.evaluate(`${APP_STORE}.ensureChapterBodyLoaded('c1')`)
  await studio.page.evaluate(`${APP_STORE}.updateChapter('c1', { content: '<p>鲸骨短笛浮了上来。</p>' })`)
  await button(studio.page, '开始提取').click()
  // By now its card has all that the sample says of it.
  await taskShows(studio.page, '认出已有的 1 个：示例道具')
  expect(studio.pageErrors).toEqual([])
})

test('a review outlives a restart and a failed save, and doubles nobody', async () => {
  const description = '雾港邮局最年轻的投递员，父亲失踪后独自守着码头边那座旧灯塔。'
  const studio = await openStudio({
    workspace: aPayload({ chapters: [aChapter()], characters: [aCharacter({ id: 'lin', description })] }),
  })
  const row = (name: string) => reviewDialog(studio.page).getByRole('article', { name, exact: true })
  const characters = ['林晚', '老周', '林晚', '苏晴'].map((name) => aFoundCharacter(name))
  const appearances = [aFoundAppearance('林晚', '夜行衣'), aFoundAppearance('林晚', '夜行衣')]

  await openPanel(studio, '雾港来信', '角色图鉴')
  await publishView(studio.page, aReviewableView('characters', { characters, appearances }))
  await row('林晚').getByText('已有角色：林晚').waitFor()
  await row('老周').getByRole('checkbox').click()
  await row('林晚').getByRole('textbox', { name: '角色简介' }).fill('她怕水，却每夜涉水送信。')
  await expect
    .poll(() => storedDrafts(studio.page))
    .toHaveProperty(['characters:p1', 'candidates', 0, 'description'], '她怕水，却每夜涉水送信。')

  await studio.restart()
  await openPanel(studio, '雾港来信', '角色图鉴')
  await detachReviewFromRun(studio.page)
  expect(await row('老周').getByRole('checkbox').isChecked()).toBe(false)
  studio.alter(`CREATE TRIGGER full_disk BEFORE INSERT ON characters BEGIN SELECT RAISE(ABORT, 'full'); END`)
  await button(studio.page, '完成审核').click()
  await shown(studio.page, '图谱或审核状态保存失败，候选已保留，请重试保存')
  studio.alter('DROP TRIGGER full_disk')
  await closeReview(studio.page, '完成审核')

  expect(names(studio, 'characters').sort()).toEqual(['林晚', '苏晴'])
  const [lin] = studio.query<{ description: string; looks: string }>(
    `SELECT description, appearance_variants_json AS looks FROM characters WHERE id = 'lin'`,
  )
  expect(lin?.description).toBe(`${description}\n\n全文提取补充：她怕水，却每夜涉水送信。`)
  expect(JSON.parse(lin?.looks ?? '')).toMatchObject([{ isBase: true }, { name: '夜行衣' }])
})

test('a ruin points to its courtyard, a failed text stays to be scanned, and a draft goes with its project', async () => {
  const projects = [aProject(), aProject({ id: 'p2', title: '北境灯火' })]
  const studio = await openStudio({
    workspace: aPayload({}, { projects, workspaces: { p1: aWorkspace(), p2: aWorkspace({ outlineVolumes: [] }) } }),
  })
  const { page } = studio
  const later = { isBaseState: false, baseSceneName: '张家院子' }
  const scenes = [
    aFoundScene('张家院子', '张家'),
    aFoundScene('张家院子-夜晚', '张家', { ...later, stateLabel: '夜晚' }),
    aFoundScene('张家院子', '张家', { ...later, stateLabel: '火灾后废墟' }),
  ]
  await openPanel(studio, '雾港来信', '场景图谱')
  await publishView(page, aReviewableView('scenes', { scenes }))
  expect(await field(page, '场景名').count()).toBe(2)
  await closeReview(page, '完成审核')
  const [yard, ruin] = studio.query<{ id: string; state: string }>(
    'SELECT id, asset_state_json AS state FROM scene_locations ORDER BY sort_order',
  )
  expect(JSON.parse(ruin?.state ?? '')).toMatchObject({
    stateLabel: '火灾后废墟',
    isBaseState: false,
    baseSceneId: yard?.id,
  })

  const props = aReviewableView(
    'props',
    { props: [aFoundProp('铜钥匙')] },
    { error: '道具校验未通过', processedChapters: [] },
  )
  await choosePanel(page, '道具图谱')
  await page.getByRole('heading', { name: '道具图谱' }).waitFor()
  await publishView(page, props)
  await closeReview(page, '稍后审核')
  await button(page, '审核候选').click()
  await closeReview(page, '完成审核')
  await shown(page, '已处理 1 个道具候选；完成 0 个正文检查；失败正文仍保留为待扫描')
  await card(page, '铜钥匙').waitFor()

  await publishView(page, props)
  await closeReview(page, '稍后审核')
  await openPanel(studio, '北境灯火', '道具图谱')
  await publishView(page, { ...props, projectId: 'p2' })
  await closeReview(page, '稍后审核')
  await button(page, '返回我的作品').click()
  await pressOnCard(page, '雾港来信', '项目菜单')
  await page.getByText('删除项目', { exact: true }).click()
  await answerQuestion(page, '确认删除')
  await expect.poll(async () => Object.keys(await storedDrafts(page))).toEqual(['props:p2'])
  expect(studio.pageErrors).toEqual([])
})

import { recordList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  answering,
  answeringCards,
  answeringStage,
  begin,
  chapters,
  INTEGRATION,
  openAdaptation,
  openWithNovels,
  press,
  step,
  stepIs,
  storedRun,
} from './harness/adaptation'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'

const REVERSE = 'short-drama-fusion-reverse'
const AGAIN = '第二遍'

const workspace = (page: Page) =>
  page.evaluate<ProjectWorkspace>(`JSON.parse(JSON.stringify(${APP_STORE}.currentWorkspace))`)

async function writeChapter(page: Page, text: string): Promise<void> {
  await page.evaluate(`void ${APP_STORE}.updateChapterContent('<p>${text}</p>', ${APP_STORE}.createChapter())`)
  await page.evaluate(`${APP_STORE}.flushChapterMutations()`)
}

/** What the author changes by hand: the record of that name or title gets these fields. */
const correct = (page: Page, list: string, update: string, name: string, fields: object) =>
  page.evaluate(
    `${APP_STORE}.${update}(${APP_STORE}.${list}.find((one) => (one.name ?? one.title) === '${name}').id, ${JSON.stringify(fields)})`,
  )
const remove = (page: Page, list: string, deletion: string, name: string) =>
  page.evaluate(
    `${APP_STORE}.${deletion}(${APP_STORE}.${list}.find((one) => (one.name ?? one.title) === '${name}').id)`,
  )

const answeringCast = (background: string) =>
  answering((sample) => ({
    characters: ['甲', '乙'].map((name, at) => ({
      ...{ ...recordList(sample.characters)[0], id: `c${at}`, name, background, mergeCandidates: [] },
    })),
    relationships: [],
  }))

test('who takes a novel apart and derives the opening material again finds every word of his own', async () => {
  const studio = await openWithNovels({ 灯船: chapters(1, 8) })
  const { page, cloud } = studio

  await openAdaptation(studio)
  cloud.queueReply(INTEGRATION, answeringStage(8))
  await begin(page)
  cloud.queueReply(INTEGRATION, answeringCards(['夺船', 1, 4, ['甲', '乙']], ['归港', 5, 8, ['甲']]))
  await press(page, '确认阶段，拆出剧情卡')
  await stepIs(page, '剧情卡', '待确认')
  await page.getByRole('button', { name: /夺船/ }).click()
  await field(page, '剧情卡标题').fill('雨夜夺船')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /归港/ }).click()
  await page.getByLabel('改编中怎么用').click()
  await page.locator('.n-select-menu:visible').getByText('不使用', { exact: true }).click()
  await page.keyboard.press('Escape')
  cloud.queueReply(INTEGRATION, answeringCast('船家的儿子'))
  await button(page, '确认剧情卡').click()
  await stepIs(page, '角色与关系', '待确认')
  await step(page, '角色与关系').click()
  await page
    .getByRole('article', { name: '乙', exact: true })
    .getByRole('button', { name: '不使用', exact: true })
    .click()
  await step(page, '进入融合开书').click()
  await button(page.locator('.completion'), '进入融合开书').click()
  await shown(page, '已创建 80 集融合开书项目。')
  await correct(page, 'characters', 'updateCharacter', '甲', { description: '左眉有疤，认死理。' })
  await writeChapter(page, '船又来了。')
  const made = await workspace(page)

  await openAdaptation(studio)
  await step(page, '剧情卡').click()
  cloud.queueReply(INTEGRATION, answeringCards(['换了名字的夺船', 1, 4, ['甲', '乙']], ['返航', 5, 8, ['甲']]))
  await press(page, '重新拆卡')
  await stepIs(page, '剧情卡', '待确认')
  await step(page, '角色与关系').click()
  cloud.queueReply(INTEGRATION, answeringCast('渡口的更夫'))
  await press(page, '重新分析角色')
  await stepIs(page, '角色与关系', '待确认')
  const { plotCards, characters: cast } = await storedRun(studio)
  const isUsed = ({ reuseMode }: { reuseMode: string }) => reuseMode !== 'omit'
  expect(plotCards.map((card) => `${card.title}${isUsed(card) ? '' : '：不使用'}`)).toEqual([
    '雨夜夺船',
    '换了名字的夺船：不使用',
    '归港：不使用',
    '返航：不使用',
  ])
  expect(cast).toMatchObject([
    { name: '甲', background: '渡口的更夫' },
    { name: '乙', userDecision: 'omit' },
  ])
  await step(page, '进入融合开书').click()
  await button(page.locator('.completion'), '进入融合开书').click()
  await button(page, '打开已有项目').click()
  await page.getByRole('region', { name: '待选区' }).getByText('雨夜夺船', { exact: true }).waitFor()
  const again = await workspace(page)
  expect([again.characters, again.chapters]).toEqual([made.characters, made.chapters])

  await page.evaluate(
    `${APP_STORE}.createFusionProject({ projectTitle: '夜渡', projectKind: 'novel', targetEpisodeCount: 10, targetPlatform: '', dramaMode: 'domestic' })`,
  )
  const group = page.getByRole('region', { name: '第1-10章', exact: true })
  const dialog = page.locator('.n-modal')
  await button(group, '生成本组章纲').click()
  await field(page, '创作要求').fill('渡口重逢')
  await button(dialog, '生成章纲').click()
  await shown(page, '第1-10章章纲已生成。')
  await button(group, '确认并同步').click()
  await shown(page, '第1-10章章纲已确认并同步。')
  /** `mark` stands in every answer. */
  async function derive(mark: string): Promise<void> {
    for (const label of ['故事梗概', '人物与关系', '世界与势力']) {
      await button(page, '反推资料').click()
      await page.locator('.n-dropdown-option').getByText(label).click()
      await dialog.getByRole('button', { name: /^(?:开始|重新)反推$/ }).click()
      await dialog.getByText(mark).first().waitFor()
      await button(dialog, '确认并写入项目').click()
      if (mark === AGAIN && label === '人物与关系') {
        const question = page.getByRole('dialog', { name: '删除过的角色' })
        await question.getByText('角色图鉴里删除过：船夫。').waitFor()
        await button(question, '不加').click()
        await question.waitFor({ state: 'detached' })
      }
      await dialog.waitFor({ state: 'hidden' })
    }
  }
  await derive('【示例】')
  await correct(page, 'characters', 'updateCharacter', '林晚', { description: '话少，左手写字。' })
  await remove(page, 'characters', 'deleteCharacter', '船夫')
  await correct(page, 'worldviewEntries', 'updateWorldviewEntry', '示例渡口', { title: '老渡口' })
  await correct(page, 'organizations', 'updateOrganization', '示例宅主', { description: '只认账本。' })
  const status = async () =>
    (await workspace(page)).outlineVolumes[0]?.workflowDocuments.find(({ key }) => key === 'current_status')?.content
  const noted = JSON.stringify(`${await status()}\n结局改在船上。`)
  await page.evaluate(`${APP_STORE}.updateWorkflowDocument('', 'current_status', ${noted})`)
  await writeChapter(page, '天亮时船翻了。')

  const person = (name: string) => ({ name, role: '盟友', description: `${AGAIN}的${name}`, tags: [] })
  const tie = { fromName: '林晚', toName: '更夫', type: '旧识', description: AGAIN, intensity: 50 }
  const place = { type: '场所', title: '示例渡口', content: `${AGAIN}的渡口` }
  for (const [stage, payload] of Object.entries({
    story: { synopsis: `${AGAIN}的梗概`, premise: AGAIN, coreConflict: '', emotionCurve: '', endingLogic: '' },
    characters: { characters: ['林晚', '船夫', '更夫'].map(person), relationships: [tie] },
    world: {
      worldviewEntries: [place],
      organizations: [{ name: '示例宅主', type: '家族', description: AGAIN, motto: '' }],
    },
  }))
    cloud.queueReply(REVERSE, { json: { stage, payload } })
  await derive(AGAIN)
  const isOfWorld = (prompt: string) => prompt.includes('反推阶段：world') && prompt.includes(AGAIN)
  const { prompt } = await cloud.waitForRequest((one) => one.taskType === REVERSE && isOfWorld(one.prompt))
  for (const own of ['话少，左手写字。', '结局改在船上。', '老渡口']) expect(prompt).toContain(own)
  const { characters, worldviewEntries, organizations, chapters: written } = await workspace(page)
  expect(characters.map(({ name, description }) => `${name}：${description}`).toSorted()).toEqual(
    ['林晚：话少，左手写字。', `更夫：${AGAIN}的更夫`].toSorted(),
  )
  expect(worldviewEntries).toMatchObject([{ title: '老渡口', content: `${AGAIN}的渡口` }])
  expect(organizations).toMatchObject([{ name: '示例宅主', description: '只认账本。' }])
  expect(await status()).toBe(`${AGAIN}的梗概\n结局改在船上。`)
  expect(written).toMatchObject([{ content: '<p>天亮时船翻了。</p>' }])
  expect(studio.pageErrors).toEqual([])
})

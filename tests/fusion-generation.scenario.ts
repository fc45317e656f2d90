import { deferred } from '@shared/async/waits'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { aPayload } from '@shared/testing/builders'
import { createReferenceLibrary } from '@shared/testing/reference-library'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { openPanel, save, shows } from './harness/workbench'
import { waitFor } from './waits'

const BATCH = 'short-drama-fusion-outline-batch'
const SCRIPT = 'short-drama-fusion-script'

const episode = (page: Page, number: number) => page.getByRole('article', { name: `第${number}集`, exact: true })
const group = (page: Page, range: string) => page.getByRole('region', { name: `第${range}`, exact: true })
const dialog = (page: Page) => page.locator('.n-modal')
const board = (page: Page, project = `${APP_STORE}.selectedProjectId`) =>
  page.evaluate<FusionWorkspaceState>(
    `JSON.parse(JSON.stringify(${APP_STORE}.getProjectWorkspace(${project}).fusionWorkspace))`,
  )
const numbersWith = async (page: Page, kind: 'draft' | 'scriptDraft') =>
  (await board(page)).episodes.flatMap((slot) => (slot[kind] ? slot.episodeNumber : []))

async function openBoard(studio: Studio, title: string, kind = '剧本融合开书', count = '80'): Promise<void> {
  const { page } = studio
  await button(page, '融合开书').click()
  await field(page, '项目名称').fill(title)
  await page.getByText(kind, { exact: true }).click()
  await page.getByRole('textbox', { name: /^目标[集章]数$/ }).fill(count)
  await button(page, '创建并进入画布').click()
}

const withLibrary = () =>
  openStudio({
    workspace: {
      ...aPayload({}, { projects: [], workspaces: {} }),
      ...createReferenceLibrary({ works: 1, documentsPerWork: 26 }),
    },
  })

async function generateOutlines(page: Page, range: string): Promise<void> {
  await button(group(page, range), '生成本组集纲').click()
  await field(page, '创作要求').fill('渡口重逢')
  await button(dialog(page), '生成集纲').click()
}

async function generateScripts(page: Page, start: number, end: number): Promise<void> {
  await page.getByRole('textbox', { name: '从第几集' }).fill(String(start))
  await page.getByRole('textbox', { name: '到第几集' }).fill(String(end))
  await button(dialog(page), '生成正文').click()
}

test('outlines and scripts are written from the board, confirmed, and go into the project', async () => {
  const studio = await withLibrary()
  const { page, cloud } = studio
  const asked = (task: string) => cloud.requestsTo(({ taskType }) => taskType === task).length
  await openBoard(studio, '灯船八十集')
  await page.getByText('官船', { exact: true }).click()
  await group(page, '71-80集').getByRole('button').first().click()
  const block = page.getByRole('region', { name: '《官船》的剧情块' }).getByRole('button').first()
  await block.dragTo(episode(page, 71))
  await generateOutlines(page, '71-80集')
  await shown(page, '第71-80集集纲已生成。')
  expect([await numbersWith(page, 'draft'), asked(BATCH)]).toEqual([[71, 72, 73, 74, 75, 76, 77, 78, 79, 80], 1])

  // Asked to go on, the model begins anew and is cut once more.
  const cut = { json: { script: { screenplay: '71-1 夜 外 渡口\n△ 她举起<b>信</b>。' } }, cutOff: true }
  cloud.queueReply(SCRIPT, cut, cut)
  await button(episode(page, 71), '生成正文').click()
  await shown(page, '第71集正文已生成，预览后可写入正式正文。')
  await button(group(page, '71-80集'), '选择集数生成正文').click()
  expect(await page.getByRole('textbox', { name: '从第几集' }).inputValue()).toBe('72')
  await generateScripts(page, 71, 73)
  await shown(page, '第71-73集正文已生成，预览后可写入正式正文。')
  expect(asked(SCRIPT)).toBe(4)
  await button(group(page, '71-80集'), '确认并同步').click()
  await shown(page, '第71-80集集纲已确认并同步。')

  await episode(page, 71).getByText('正文没有写完').waitFor()
  await button(episode(page, 71), '写入正文').click()
  await button(page.getByRole('dialog', { name: '第71集正文没有写完' }), '仍然写入').click()
  await shown(page, '第71集剧本已确认并写入正式正文。')
  const texts = () =>
    studio.query("SELECT content FROM chapters WHERE title LIKE '第71集%'").map(({ content }) => String(content))
  await waitFor(() => expect(texts()).toEqual(['<p>71-1 夜 外 渡口</p><p>△ 她举起&lt;b&gt;信&lt;/b&gt;。</p>']))
  await button(episode(page, 71), '重写正文').click()
  await field(page, '创作要求').fill('让她先藏起信')
  // The notice of the first one says the same.
  await page.getByText('第71集正文已生成').waitFor({ state: 'hidden' })
  await button(dialog(page), '重写正文').click()
  await shown(page, '第71集正文已生成，预览后可写入正式正文。')
  expect(cloud.requests.findLast(({ taskType }) => taskType === SCRIPT)?.prompt).toMatch(/让她先藏起信[\s\S]*举起<b>信/)
  studio.alter("CREATE TRIGGER full_disk BEFORE UPDATE ON chapters BEGIN SELECT RAISE(ABORT, '磁盘已满'); END")
  await button(episode(page, 71), '写入正文').click()
  await shows(page, '正式正文没有保存，剧本候选仍已保留：')
  studio.alter('DROP TRIGGER full_disk')
  await button(episode(page, 71), '写入正文').click()
  await shown(page, '第71集正式正文已更新，旧正文已保存到历史版本。')
  expect(JSON.stringify(studio.query('SELECT content FROM chapter_versions'))).toContain('她举起')
  await page.evaluate(`(() => { const store = ${APP_STORE}
    store.updateChapterContent('<p>作者改定的一版</p>', store.chapters.find(({ title }) => title.startsWith('第71集')).id)
  })()`)
  await button(episode(page, 71), '预览正文').click()
  await dialog(page).getByText('作者改定的一版').waitFor()
  expect(await button(dialog(page), '写入正式正文').count()).toBe(0)
  await page.keyboard.press('Escape')

  await episode(page, 72).getByRole('button', { name: '第002章 官船', exact: true }).click()
  await field(page, '剧情内容').fill('船在天亮前沉了。')
  await button(dialog(page), '保存').click()
  await button(episode(page, 72), '预览正文').click()
  await button(dialog(page), '写入正式正文').click()
  await shown(page, '本集正文候选对应的原书证据或上游素材已变化，请先重新生成。')
  await page.keyboard.press('Escape')

  // The last of three groups fails; what arrived stays, also when an earlier drop is taken back.
  cloud.queueReply(BATCH, {}, {}, '写不出来', '写不出来', '写不出来')
  await button(page, '全部集纲').click()
  await page.getByRole('textbox', { name: '到第几集' }).fill('30')
  await button(dialog(page), '生成集纲').click()
  await group(page, '21-30集').getByRole('alert').waitFor()
  await button(page, '停止').waitFor({ state: 'hidden' })
  expect(await page.getByText('第1-30集集纲已生成。').count()).toBe(0)
  await button(page, '全部集纲').click()
  expect(await page.getByRole('textbox', { name: '从第几集' }).inputValue()).toBe('21')
  await button(dialog(page), '取消').click()
  while (await button(page, '撤销').isEnabled()) await button(page, '撤销').click()
  const drafted = await numbersWith(page, 'draft')
  expect([drafted.length, drafted[19], (await board(page)).episodes[70]?.sourceBlocks]).toEqual([30, 20, []])
  expect(studio.pageErrors).toEqual([])
})

test('an answer lands in its own project, and after a crash only what is missing is paid for', async () => {
  const studio = await openStudio({ workspace: aPayload({}, { projects: [], workspaces: {} }) })
  const { cloud } = studio
  const asked = (task: string) => cloud.requestsTo(({ taskType }) => taskType === task).length
  const reopen = async () => {
    await studio.killHost()
    await studio.start()
    await studio.page.getByText('甲剧', { exact: true }).first().click()
    await button(studio.page, '融合画布').click()
    await group(studio.page, '1-10集').waitFor()
    expect(await studio.page.locator('.busy').count()).toBe(0)
  }
  const answer = deferred<void>()
  cloud.queueReply(BATCH, { stall: 'headers', until: answer.promise })
  await openBoard(studio, '甲剧', undefined, '20')
  const first = await studio.page.evaluate<string>(`${APP_STORE}.selectedProjectId`)
  await generateOutlines(studio.page, '1-10集')
  await cloud.waitForRequest(({ taskType }) => taskType === BATCH)
  await button(studio.page, '返回我的作品').click()
  await openBoard(studio, '乙剧', undefined, '10')
  answer.resolve()
  await shown(studio.page, '第1-10集集纲已生成。')
  expect(await numbersWith(studio.page, 'draft')).toEqual([])
  expect((await board(studio.page, JSON.stringify(first))).episodes.filter(({ draft }) => draft)).toHaveLength(10)
  await studio.page.evaluate(`${APP_STORE}.persistWorkspace()`)

  await studio.page.evaluate(`${APP_STORE}.openFusionStudio(${JSON.stringify(first)})`)
  cloud.queueReply(BATCH, { stall: 'headers' })
  await generateOutlines(studio.page, '11-20集')
  await cloud.waitForRequest(({ taskType }) => taskType === BATCH, 2)
  await waitFor(() => expect(stored()).toContain('"reviewStatus":"running"'))
  await reopen()
  expect(await numbersWith(studio.page, 'draft')).toHaveLength(10)

  cloud.queueReply(SCRIPT, {}, {}, { stall: 'headers' })
  await button(group(studio.page, '1-10集'), '选择集数生成正文').click()
  await generateScripts(studio.page, 1, 5)
  await cloud.waitForRequest(({ taskType }) => taskType === SCRIPT, 3)
  await waitFor(() => expect(stored()).toContain('"completedEpisodes":[1,2]'))
  await reopen()
  expect(await numbersWith(studio.page, 'scriptDraft')).toEqual([1, 2])
  await button(group(studio.page, '1-10集'), '选择集数生成正文').click()
  await generateScripts(studio.page, 1, 5)
  await shown(studio.page, '第1-5集正文已生成，预览后可写入正式正文。')
  expect(asked(SCRIPT)).toBe(6)
  expect(studio.pageErrors).toEqual([])

  function stored(): string {
    return JSON.stringify(studio.query('SELECT fusion_workspace_json FROM project_workspace_settings')).replaceAll(
      '\\"',
      '"',
    )
  }
})

test('an episode that its author has planned and written between is named, and the scripts of the board go behind it', async () => {
  const studio = await openStudio({ workspace: aPayload({}, { projects: [], workspaces: {} }) })
  const { page } = studio
  await openBoard(studio, '渡口十集', undefined, '10')
  await generateOutlines(page, '1-10集')
  await shown(page, '第1-10集集纲已生成。')
  await openPanel(studio, '渡口十集', '集纲')
  await button(page, '新增节点').click()
  await field(page, '节点标题').fill('第1集：夜宴')
  await field(page, '剧情描述').fill('仇人都在席上。')
  await save(page)
  await page.evaluate(`${APP_STORE}.updateChapterContent('<p>她自己写的一集</p>', ${APP_STORE}.chapters[0].id)`)

  await button(page, '融合画布').click()
  await button(group(page, '1-10集'), '选择集数生成正文').click()
  await dialog(page).getByText('“第1集：夜宴”算你另写的。').waitFor()
  await generateScripts(page, 1, 2)
  await shown(page, '第1-2集正文已生成，预览后可写入正式正文。')
  await button(episode(page, 1), '写入正文').click()
  await shown(page, '第2集剧本已确认并写入正式正文。')
  const texts = studio.query("SELECT title, content FROM chapters WHERE title LIKE '第1集%'")
  expect(texts).toEqual([{ title: '第1集：夜宴', content: '<p>她自己写的一集</p>' }])

  // One that is only planned stands between them, too.
  await openPanel(studio, '渡口十集', '集纲')
  await button(page, '新增节点').click()
  await field(page, '节点标题').fill('第3集：对质')
  await field(page, '剧情描述').fill('她当众念出那封信。')
  await save(page)
  await button(page, '融合画布').click()
  await button(episode(page, 2), '重写正文').click()
  await button(dialog(page), '重写正文').click()
  await shown(page, '第2集正文已生成，预览后可写入正式正文。')
  const prompts = studio.cloud.requestsTo(({ taskType }) => taskType === SCRIPT).map(({ prompt }) => prompt)
  expect(prompts[0]).toContain('她自己写的一集')
  expect(prompts.at(-1)).toMatch(/"direction[^}]*她当众念出那封信。[^}]*作者另写的“第3集：对质”/)
  expect(prompts.at(-1)).toContain('第2集在项目里是第4集')
  expect(studio.pageErrors).toEqual([])
})

test('the opening material of a novel is derived from its confirmed outlines, step by step', async () => {
  const studio = await openStudio({ workspace: aPayload({}, { projects: [], workspaces: {} }) })
  const { page } = studio
  const openStage = async (label: string) => {
    await button(page, '反推资料').click()
    await page.locator('.n-dropdown-option').getByText(label).click()
  }
  await openBoard(studio, '灯船小说', '小说融合开书', '10')
  await page.getByRole('article', { name: '第10章', exact: true }).waitFor()
  expect(await page.getByRole('button', { name: /正文/ }).count()).toBe(0)
  await openStage('故事梗概')
  await shown(page, '全部目标章都同步到正式章纲后才能开始反推。')
  await button(group(page, '1-10章'), '生成本组章纲').click()
  await button(dialog(page), '生成章纲').click()
  await page.getByText(/^融合画布上还没有剧情块/).waitFor()
  await button(group(page, '1-10章'), '生成本组章纲').click()
  await field(page, '创作要求').fill('渡口重逢')
  await button(dialog(page), '生成章纲').click()
  await shown(page, '第1-10章章纲已生成。')
  await button(group(page, '1-10章'), '确认并同步').click()
  await shown(page, '第1-10章章纲已确认并同步。')

  const third = page.getByRole('article', { name: '第3章', exact: true })
  await button(third, '重新生成章纲').click()
  await button(dialog(page), '生成章纲').click()
  await button(third, '同步章纲').waitFor()
  const rewrite = (summary: string) =>
    page.evaluate(`${APP_STORE}.updateOutlineItem(${APP_STORE}.outlineItems[2].id, { summary: '${summary}' })`)
  await rewrite('她烧掉了信。')
  await button(third, '同步章纲').click()
  await page.getByRole('dialog').getByText('她烧掉了信。').waitFor()
  await rewrite('她把信藏进船底。')
  await button(page, '换成融合画布上的').click()
  await page.getByRole('dialog').getByText('她把信藏进船底。').waitFor()
  await button(page.getByRole('dialog').last(), '保留大纲里的').click()
  await shown(page, '第3章已同步到正式章纲。')
  await third.getByText('她把信藏进船底。').waitFor()

  for (const label of ['故事梗概', '人物与关系', '世界与势力', '题材定位', '作品名', '通篇检查']) {
    await openStage(`${label} · 可以开始`)
    await button(dialog(page), '开始反推').click()
    await button(dialog(page), '重新反推').waitFor()
    if (label === '作品名') {
      await field(page, '采用的作品名').fill('夜渡三年')
      await dialog(page)
        .getByText(/^项目里现在是“.+”，确认后会换掉。$/)
        .waitFor()
    }
    await button(dialog(page), '确认并写入项目').click()
    await dialog(page).waitFor({ state: 'hidden' })
  }
  await shown(page, '本阶段已确认并写入项目。')
  const project = await page.evaluate<string>(
    `JSON.stringify([${APP_STORE}.currentProject, ${APP_STORE}.currentWorkspace])`,
  )
  for (const part of [
    '"title":"夜渡三年"',
    '"genre":"示例悬疑"',
    '核心梗概：',
    '"name":"船夫"',
    '示例渡口',
    '示例宅主',
    '互相试探',
    'openThreads',
  ])
    expect(project).toContain(part)
  expect(studio.pageErrors).toEqual([])
})

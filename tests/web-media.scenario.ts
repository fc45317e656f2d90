import { createHash } from 'node:crypto'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { aPicture, pngDataUrl } from '@main/assets/testing'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { temporaryDirectory } from '@main/support/testing'
import { AUDIO_GENERATION_PATH } from '@main/voices/gateway'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aCharacter, aPayload } from '@shared/testing/builders'
import Database from 'better-sqlite3'
import type { BrowserContext, FileChooser, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { closeDialog, imageTiles, openRecord, SILENT_MP3 } from './harness/assets'
import { button, createBlankProject, field, shown } from './harness/home'
import { aDrama, anEpisode } from './harness/review'
import { killWebHosts, openTeam, shareWork, TEAM_MEMBERS } from './harness/team'
import { callWeb, openWeb } from './harness/web'
import { card, choosePanel, save } from './harness/workbench'

const CHARACTER = ASSET_KINDS.character
const APPEARANCE = '五十岁的船工，方脸短须，肩背宽厚，穿靛蓝短褂和黑布鞋，腰间别一杆旱烟。'

async function chooseFile(page: Page, file: Parameters<FileChooser['setFiles']>[0], open: () => Promise<void>) {
  const chooser = page.waitForEvent('filechooser')
  await open()
  await (await chooser).setFiles(file)
}

const showTab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click()

test('pictures and voices that are made in a browser are there after a reload', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { context, openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '雾港来信')
  await choosePanel(page, '角色图鉴')
  await button(page, '新增角色').click()
  await field(page, '角色名称').fill('周叔')
  await field(page, '角色简介').fill('渡口的船工')
  await showTab(page, '外型')
  await field(page, '基础外型描述').fill(APPEARANCE)
  await page.locator('summary', { hasText: '角色图片' }).click()
  await button(page.getByRole('dialog'), '启用云端作图专线').click()
  // The browser asks again by itself. The picture is still drawn once.
  cloud.fault({ path: `${IMAGE_GATEWAY_PATH}/generate`, close: 'before-answer' })
  await button(page, '生成基础候选').click()
  await shown(page, '首次出场三视图候选已生成；选定封面后请显式确认为基础形象')
  const tiles = imageTiles(page, CHARACTER)
  await expect.poll(() => tiles.count()).toBe(1)
  const picture = { name: '一.png', mimeType: 'image/png', buffer: await aPicture('blue') }
  await chooseFile(page, picture, () => button(page, '上传图片').click())
  await expect.poll(() => tiles.count()).toBe(2)

  // The gateway that takes no form is passed over.
  cloud.fault({ path: `${IMAGE_GATEWAY_PATH}/edit`, status: 415 })
  await tiles.first().getByRole('button', { name: '预览', exact: true }).click()
  await page.getByRole('dialog', { name: '角色图片预览' }).locator('img').waitFor()
  await field(page, '修图意见').fill('加一道裂纹')
  await button(page, '按意见修图').click()
  await shown(page, '角色图片已按意见修改并保存')
  await closeDialog(page, '角色图片预览')

  await showTab(page, '声音')
  await page.getByRole('textbox', { name: '试音台词' }).fill('这么晚还过江？')
  await button(page, '生成角色声音').click()
  await shown(page, '角色声音已生成并保存')
  await chooseFile(page, { name: '周叔.mp3', mimeType: 'audio/mpeg', buffer: SILENT_MP3 }, () =>
    button(page, '上传音频').click(),
  )
  await shown(page, '音频已上传并设为该角色声音，原声音已保留为候选')
  await save(page)
  await page.reload()
  await openRecord(page, '周叔')
  await expect.poll(() => tiles.count()).toBe(3)
  await expect.poll(() => tiles.locator('img').count()).toBe(3)
  await showTab(page, '声音')
  await shown(page, '周叔.mp3')

  // A picture outlives the host that has ordered it, and nobody is told to pay again.
  const finishPicture = cloud.images.hold()
  const drawn = cloud.requests.length
  await button(page, '生成基础候选').click()
  const orders = () => cloud.requests.slice(drawn).filter(({ path }) => path === `${IMAGE_GATEWAY_PATH}/generate`)
  // The page has asked its host, and that the cloud.
  await expect.poll(() => orders().length).toBe(2)
  killWebHosts()
  await shown(page, '网页版的后台进程已中断。图片可能还在生成，完成后会自动出现；请先等一等，再决定是否重新生成')
  finishPicture()
  await expect.poll(() => tiles.count()).toBe(4)
  await page.reload()
  await card(page, '周叔').getByText('图片 4').waitFor()
  await openRecord(page, '周叔')
  await showTab(page, '声音')

  // The voice's way is the same, but it is lost.
  cloud.fault({ path: AUDIO_GENERATION_PATH, stall: 'answer', times: 2 })
  const spoken = cloud.requestsTo(AUDIO_GENERATION_PATH).length
  await button(page, '生成声音候选').click()
  await cloud.waitForRequest(AUDIO_GENERATION_PATH, spoken + 2)
  killWebHosts()
  await page.reload()
  const lost = page.getByRole('alert').filter({ hasText: '角色“周叔”的声音正在生成，没有收到' })
  await button(lost, '知道了').click()
  await lost.waitFor({ state: 'hidden' })
  await openRecord(page, '周叔')
  expect(await lost.count()).toBe(0)

  const saved = page.waitForEvent('download')
  await tiles.first().getByRole('button', { name: '保存到本地', exact: true }).click()
  expect((await saved).suggestedFilename()).toMatch(/^周叔-角色图-\d+\.png$/)
  const whole = page.waitForResponse((answer) => answer.url().includes('/api/vq-web/media/'))
  await tiles.first().getByRole('button', { name: '预览', exact: true }).click()
  const address = new URL((await whole).url())
  await closeDialog(page, '角色图片预览')
  await save(page, '取消')

  await button(page, '角色模板').click()
  const template = page.getByRole('dialog').getByRole('article').first()
  await template.locator('img').waitFor()
  const downloaded = page.waitForEvent('download')
  await template.getByRole('button', { name: /^下载/ }).click()
  expect((await downloaded).suggestedFilename()).toBe('清冷剑仙-1.webp')

  const idOf = (path: string) => Buffer.from(path).toString('base64url')
  const escaping = idOf('assets/projects/p/../../../workspace.db')
  const statusOf = async ({ request }: BrowserContext, path: string) => (await request.get(cloud.url + path)).status()
  const ticket = address.searchParams.get('ticket')
  const other = await openBrowser({ username: '另一位作者', password: 'scenario-password' })
  expect({
    own: await statusOf(context, address.pathname + address.search),
    ofAnotherProject: await statusOf(context, `${address.pathname}?projectId=other&ticket=${ticket}`),
    escaping: await statusOf(context, `/api/vq-web/media/${escaping}?projectId=p&ticket=${ticket}`),
    climbing: await statusOf(context, `/api/vq-web/media/..%2F..%2Fworkspace.db?projectId=p&ticket=${ticket}`),
    ofAnotherAccount: await statusOf(other.context, address.pathname + address.search),
    withoutTicket: await statusOf(context, address.pathname + address.search.replace('ticket', '')),
  }).toEqual({
    ...{ own: 200, ofAnotherProject: 404, escaping: 404, climbing: 404, ofAnotherAccount: 401, withoutTicket: 401 },
  })
  expect(errors).toEqual([])
})

/** A team's library is filled by nobody here. */
async function fillLibrary(file: string, picture: Buffer) {
  const db = new Database(file)
  const sha256 = createHash('sha256').update(picture).digest('hex')
  const insert = (table: string, row: object) => {
    const stored = { project_id: 'p1', updated_at: '', ...row }
    const names = Object.keys(stored)
    db.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map((name) => `@${name}`)})`).run(stored)
  }
  insert('cloud_asset_nodes', { id: 'n1', type: 'character', name: '林晚立绘' })
  insert('cloud_asset_media', {
    id: 'm1',
    asset_node_id: 'n1',
    media_type: 'image',
    purpose: '',
    sha256,
    mime: 'image/png',
  })
  insert('cloud_graph_asset_refs', {
    id: 'r1',
    graph_entity_type: 'character',
    graph_entity_id: 'lin',
    asset_node_id: 'n1',
    asset_media_id: 'm1',
  })
  db.close()
}

test('an episode in a browser shows the pictures of its drama, and refers to those of the team', async () => {
  const dataDir = temporaryDirectory()
  const picture = await aPicture('blue')
  const { addStudio, openBrowser } = await openWeb(
    await openTeam({
      dataDir,
      routes: [
        {
          method: 'GET',
          path: '/api/projects/:project/asset-library/items/:item/download',
          handle: ({ answer }) => answer.json({ dataUrl: pngDataUrl(picture) }),
        },
      ],
    }),
  )
  const studio = await addStudio({
    workspace: aPayload(
      { chapters: [anEpisode(1, '林晚：谁在那儿？')], characters: [aCharacter({ id: 'lin' })] },
      { projects: [aDrama()] },
    ),
  })
  await studio.call('saveCharacterAssetImage', {
    projectId: 'p1',
    characterId: 'lin',
    dataUrl: pngDataUrl(await aPicture('red')),
  })
  await shareWork(studio, [])

  const { openTab, errors } = await openBrowser(TEAM_MEMBERS[1])
  const page = await openTab()
  await button(page, '打开').click()
  await page.getByRole('main', { name: '作品概览' }).waitFor()
  const [accountId = ''] = await readdir(join(dataDir, 'web'))
  await fillLibrary(join(dataDir, 'web', accountId, 'data', 'workspace.db'), picture)
  await page.goto(new URL('/projects/p1/chapters/c1', page.url()).href)
  await page.getByRole('tab', { name: '资产', exact: true }).click()
  const panel = page.getByRole('tabpanel', { name: '资产' })
  await panel.getByRole('article', { name: '林晚' }).locator('img').waitFor()

  const chapters = await callWeb(page, 'loadWorkspace', { partial: true, projectId: 'p1' })
  const [image = ''] = chapters.success ? chapters.payload.workspaces.p1!.characters[0]!.characterImages : []
  const path = [
    { x: 0.1, y: 0.1 },
    { x: 0.9, y: 0.9 },
  ]
  const annotations = [{ tool: 'pen' as const, color: '#ff0000', points: path }]
  // The host gives a tool some seconds, and a busy machine may need more.
  await expect
    .poll(() => callWeb(page, 'renderAnnotatedAssetImage', { source: image, annotations }))
    .toMatchObject({ dataUrl: expect.stringMatching(/^data:image\/png/) })
  expect({
    checked: await callWeb(page, 'validateCharacterAssets', { projectId: 'p1', characterId: 'lin' }),
    made: await callWeb(page, 'listCloudMediaHistory', { projectId: 'p1' }),
    collected: await callWeb(page, 'recoverWorkspaceImageTasks', undefined),
    unpublished: await callWeb(page, 'listWorkspaceImagePublicationStatuses', { projectId: 'p1' }),
    style: await callWeb(page, 'analyzeVisualStyleReferences', { settings: {}, projectId: 'p1' }),
    missing: await callWeb(page, 'readAssetImage', { path: 'assets/projects/p1/none.png' }),
  }).toMatchObject({
    checked: { compliance: { [image]: { errorMessage: '本地云没有连接 Seedance，无法校验素材' } } },
    made: { items: [] },
    collected: { scanned: 0, failed: 0 },
    unpublished: { result: [] },
    style: { error: '请先选择“自定义视觉风格”并上传参考图' },
    missing: { errorCode: 'asset-local-missing' },
  })
  const library = panel.getByRole('region', { name: '云端图库' })
  await library.locator('img').waitFor()
  await button(library, '用作参考').click()
  await button(library, '已选 · 取消').waitFor()
  await page.reload()
  await page.getByRole('tab', { name: '资产', exact: true }).click()
  await button(library, '已选 · 取消').waitFor()
  await button(library, '已选 · 取消').click()
  await button(library, '用作参考').waitFor()
  expect(errors).toEqual([])
})

test('covers are drawn and chosen in a browser, and one is collected whose page has gone', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await button(page, '封面工作台').click()
  await button(page, '启用云端作图专线').click()
  await field(page, '题材').fill('悬疑')
  await field(page, '目标平台').fill('番茄小说')
  await field(page, '书名').fill('潮下盐')
  const finish = cloud.images.hold()
  await button(page, 'AI 生成封面').click()
  const stored = () => page.evaluate(() => JSON.stringify(localStorage))
  await expect.poll(stored).toMatch(/accepted-cover-orders.+潮下盐/)
  await page.reload()
  finish()
  await shown(page, '《潮下盐》的封面已补领，可在封面工作台查看。')
  await page.getByRole('img', { name: '封面预览' }).waitFor()
  const saved = page.waitForEvent('download')
  await button(page, '保存封面').click()
  expect((await saved).suggestedFilename()).toMatch(/^潮下盐-封面-\d+\.png$/)

  await button(page, '返回我的作品').click()
  await createBlankProject(page, '潮下盐')
  await button(page, '返回我的作品').click()
  await card(page, '潮下盐').getByRole('button', { name: '项目菜单' }).click()
  await page.getByText('编辑项目信息').click()
  const picture = { name: '封面.png', mimeType: 'image/png', buffer: await aPicture('green') }
  await chooseFile(page, picture, () => button(page, '选择封面').click())
  await shown(page, '封面已选好，保存后生效')
  await save(page)
  await shown(page, '项目信息已更新')
  await page.reload()
  await card(page, '潮下盐').locator('[style*="data:image"]').waitFor()
  expect(errors).toEqual([])
})

import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { WRITING_LINES } from '@local-cloud/routes/models'
import { DEFAULT_PROJECT_COVER } from '@shared/projects/normalize'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { normalizeAppSettings } from '@shared/settings/normalize'
import { aChapter, aPayload, aProject, aVolume, aWorkspace } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, chooseSetting, createBlankProject, field, shown, signInAtGate } from './harness/home'
import { APP_STORE } from './harness/interface'
import { TEST_ACCOUNT } from './harness/studio'

const LOGIN = '/api/desktop/auth/login'

async function storedWorkspace(studio: Studio) {
  const answer = await studio.call('loadWorkspace', undefined)
  if (!answer.success || !answer.payload) throw new Error(`The workspace did not load: ${JSON.stringify(answer)}`)
  return answer.payload
}

/** Those of `texts` that a starting page shows, in their order. It notes them itself: one may go too soon to be waited for. */
async function shownAfterReload(studio: Studio, texts: string[]) {
  await studio.page.addInitScript((texts) => {
    const seen: string[] = []
    new MutationObserver(() => {
      const now = texts.filter((text) => document.body?.textContent?.includes(text)).join(' + ')
      if (!now || now === seen.at(-1)) return
      seen.push(now)
      document.documentElement.dataset.seen = seen.join('\n')
    }).observe(document, { childList: true, subtree: true })
  }, texts)
  await studio.reload()
  await shown(studio.page, texts.at(-1) ?? '')
  return (await studio.page.locator('html').getAttribute('data-seen'))?.split('\n')
}

/** Whether the ground under the middle of the window is dark. */
function isDark(page: Page): Promise<boolean> {
  return page.evaluate(() => {
    for (const element of document.elementsFromPoint(innerWidth / 2, innerHeight / 2)) {
      const [red = 0, , , alpha = 1] =
        getComputedStyle(element)
          .backgroundColor.match(/[\d.]+/g)
          ?.map(Number) ?? []
      if (alpha === 1) return red < 128
    }
    return false
  })
}

test('an author signs in at the gate, makes a blank book, and finds it after a restart', async () => {
  const studio = await openStudio({ signIn: false })
  const { page, cloud } = studio
  const spinnerThenGate = ['正在载入本地工作区...', '请登录后继续使用']
  expect(await shownAfterReload(studio, spinnerThenGate)).toEqual(spinnerThenGate)
  await signInAtGate(page, { ...TEST_ACCOUNT, username: '   ' })
  await shown(page, '请输入账号和密码')
  expect(cloud.requestsTo(LOGIN)).toEqual([])

  // The local cloud makes an account at its first sign-in, so only a second one can have a wrong password.
  await signInAtGate(page, TEST_ACCOUNT)
  await button(page, '设置').click()
  await button(page, '退出登录').click()
  await shown(page, '砚舟写作账号已退出')
  await signInAtGate(page, { ...TEST_ACCOUNT, password: 'wrong' })
  await shown(page, '账号或密码不正确')
  expect(await field(page, '账号').inputValue()).toBe(TEST_ACCOUNT.username)
  expect(await field(page, '密码').inputValue()).toBe('wrong')
  await signInAtGate(page, TEST_ACCOUNT)
  await shown(page, '我的作品')
  await shown(page, '还没有作品')

  await createBlankProject(page, ' 潮下盐 ')
  await shown(page, '空白项目已创建；本次未使用拆书参考资产')
  await studio.restart()

  await studio.page.getByRole('article', { name: '潮下盐' }).getByText('悬疑').click()
  await studio.page.getByRole('button', { name: /大纲/ }).first().click()
  await studio.page.getByText('故事开端').first().waitFor()
  expect(Object.values((await storedWorkspace(studio)).workspaces)).toMatchObject([
    {
      outlineVolumes: [{ title: '故事开端', wordTarget: '预估 10万字', summary: expect.stringContaining('长线铺垫') }],
      chapters: [{ title: '第1章：开篇', summary: '待补充章节摘要', wordTarget: '3000' }],
    },
  ])
})

test('the team, the settings and the information of a work are changed and survive a restart', async () => {
  const projects = [
    aProject({ lastEdited: '2025-03-01T00:00:00Z', cover: 'data:image/svg+xml,<svg a="b"/>' }),
    aProject({ id: 'p2', title: '新书', lastEdited: '2025-04-01T00:00:00Z' }),
  ]
  const workspaces = {
    p1: aWorkspace({ chapters: [aChapter()] }),
    p2: aWorkspace({
      outlineVolumes: [aVolume({ id: 'v2' })],
      chapters: [aChapter({ id: 'c2', volumeId: 'v2', content: '<p>没人翻开过</p>' })],
    }),
  }
  const studio = await openStudio({ workspace: aPayload({}, { projects, workspaces }) })
  const { page, cloud } = studio
  const unopened = () =>
    ['projects WHERE id', 'chapters WHERE project_id', 'outline_volumes WHERE project_id'].map((rows) =>
      studio.query(`SELECT * FROM ${rows} = 'p2'`),
    )
  const asGiven = unopened()
  const titles = () => studio.page.getByRole('article').getByRole('heading').allTextContents()
  await expect.poll(titles).toEqual(['新书', '雾港来信'])

  const menu = button(page, '项目菜单').last()
  await menu.click()
  await page.getByText('编辑项目信息').waitFor()
  await menu.click()
  await page.getByText('编辑项目信息').waitFor({ state: 'hidden' })
  await menu.click()
  await page.getByText('编辑项目信息').click()
  await field(page, '项目标题').fill('  ')
  await button(page, '保存').click()
  await shown(page, '请完整填写项目标题和题材分类')
  await field(page, '项目标题').fill('雾港旧事')
  // As from another machine.
  await page.evaluate(`${APP_STORE}.updateProject('p1', { genre: '年代' })`)
  await field(page, '目标平台').fill('晋江')
  await page.getByText('晋江文学城').click()
  await button(page, '清除封面').click()
  await button(page, '保存').click()
  await shown(page, '项目信息已更新')
  expect(await titles()).toEqual(['雾港旧事', '新书'])
  await page.getByRole('article', { name: '雾港旧事' }).getByText('年代').waitFor()

  await button(page, '设置').click()
  await chooseSetting(page, '组织团队', '短剧组')
  await shown(page, '组织团队已切换')
  const teamOfLastRequest = () => cloud.requestsTo('/api/user/models').at(-1)?.headers['x-team-id']
  await expect.poll(teamOfLastRequest).toBe('team-drama')

  await button(page, '新增配置').click()
  await field(page, '配置名称').fill('快写')
  await chooseSetting(page, '线路', 'DeepSeek')
  await field(page, '温度').fill('1.2')
  await field(page, 'Top P').fill('0.9')
  await button(page, '启用云端作图专线').click()
  await button(page, '松青').click()
  await page.getByRole('switch', { name: '深色模式' }).click()
  await chooseSetting(page, '自动保存', '10 分钟')
  await chooseSetting(page, 'AI 任务时限', '300 秒')
  await button(page, '保存设置').click()
  await shown(page, '设置已保存')

  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await isDark(page)).toBe(true)
  await button(page, '新建作品').click()
  await field(page, '作品名称').waitFor()
  expect(await isDark(page)).toBe(true)
  await button(page, '我的作品').click()
  await page.getByRole('article', { name: '雾港旧事' }).click()
  await button(page, '章节正文').waitFor()
  expect(await isDark(page)).toBe(true)
  await button(page, '章节正文').click()
  await page.locator('[contenteditable]').waitFor()
  expect(await isDark(page)).toBe(true)
  await page.evaluate(`${APP_STORE}.backToProjects()`)

  // Last, since the driver's clicks miss in a zoomed window.
  const width = () => studio.page.evaluate(() => innerWidth)
  const zoomedWidth = Math.round((await width()) / 1.25)
  await button(page, '设置').click()
  await chooseSetting(page, '界面缩放', '125%')
  await button(page, '保存设置').click()
  await expect.poll(width).toBe(zoomedWidth)
  await studio.restart()

  await expect.poll(width).toBe(zoomedWidth)
  await expect.poll(() => isDark(studio.page)).toBe(true)
  expect(unopened()).toEqual(asGiven)
  await studio.page.evaluate(`location.hash = '#/projects/p2/chapters/c2'`)
  await shown(studio.page, '没人翻开过')
  const stored = await storedWorkspace(studio)
  expect(stored.theme).toBe('forest')
  expect(normalizeAppSettings(stored.appSettings)).toMatchObject({
    aiProfiles: [{ name: '云端线路' }, { name: '快写' }],
    model: WRITING_LINES.deepSeek,
    modelSelectionMode: 'manual',
    temperature: 1.2,
    topP: 0.9,
    imageProvider: CLOUD_IMAGE_PROVIDER,
    autoSaveInterval: '10m',
    aiTimeoutSeconds: 300,
  })
  expect(stored.projects.find(({ id }) => id === 'p1')).toMatchObject({
    title: '雾港旧事',
    targetPlatform: '晋江文学城',
    cover: DEFAULT_PROJECT_COVER,
  })
})

test('nothing that the author does after a failed load touches the stored workspace', async () => {
  const chapters = [aChapter({ content: '<p>旧稿</p>' })]
  const studio = await openStudio({ workspace: aPayload({ chapters }, { appSettings: { autoSaveInterval: '3m' } }) })
  await studio.restart()
  const before = await storedWorkspace(studio)
  await studio.quit()
  const file = join(studio.userDataDir, 'data', 'workspace.db')
  const copy = await readFile(file)
  const damaged = Buffer.from(copy).fill('damage', 0, 4096)
  await writeFile(file, damaged)

  await studio.start()
  const { page } = studio
  const banner = page.getByRole('alert').filter({ hasText: '本地数据读写异常' })
  const fault = await banner.locator('span').innerText()
  expect(fault).not.toBe('')
  await shown(page, '暂时读不到作品')
  await page.keyboard.press('Control+s')
  await page.locator('.n-message', { hasText: fault }).waitFor()

  await button(page, '设置').click()
  await page.getByRole('switch', { name: '深色模式' }).click()
  await button(page, '保存设置').click()
  await button(page, '取消').click()
  expect(await page.getByText('设置已保存').count()).toBe(0)
  await createBlankProject(page, '存不下的书')
  await page.getByText('其中的内容不会保存').waitFor()
  await studio.quit()
  expect((await readFile(file)).equals(damaged)).toBe(true)

  await writeFile(file, copy)
  await studio.start()
  await studio.page.getByRole('article', { name: '雾港来信' }).waitFor()
  const { projects, workspaces, appSettings } = before
  expect(await storedWorkspace(studio)).toMatchObject({ projects, workspaces, appSettings })
  const chapter = await studio.call('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  expect(chapter).toMatchObject({ result: { content: '<p>旧稿</p>' } })
})

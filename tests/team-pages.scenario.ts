import { join } from 'node:path'
import { aChapter, aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import { exportArchive, openSettings, pickArchive, startImport } from './harness/archives'
import { storedFile, writePicture } from './harness/assets'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { openTeam, openTeamWithCloudProcess, shareWork } from './harness/team'

const API = '/api/desktop/workspace-sync/'
const AVATAR = 'assets/projects/p1/characters/avatar.png'
const OPENED = '云端作品已同步到本机，图片会在打开时自动加载'

const work = ({ page }: Studio) => page.getByRole('article', { name: '雾港来信' })
const withAvatar = { prepare: (folder: string) => writePicture(storedFile(folder, AVATAR), '#456') }

/** One picture in two lists. */
const aHero = () => aCharacter({ id: 'hero', name: '林晚', avatar: AVATAR, characterImages: [AVATAR] })

const nameAt = (studio: Studio, id = 'hero') =>
  studio.query<{ name: string }>('SELECT name FROM characters WHERE id = ?', id)[0]?.name

async function rename({ page }: Studio, name: string, id = 'hero') {
  await page.evaluate(`${APP_STORE}.openProject('p1')`)
  await page.evaluate(`${APP_STORE}.updateCharacter('${id}', { name: '${name}' })`)
  await page.evaluate(`${APP_STORE}.backToProjects('p1')`)
  await page.evaluate(`${APP_STORE}.persistWorkspace()`)
}

async function chooseInMenu({ page }: Studio, entry: string) {
  await page.getByRole('button', { name: '项目菜单' }).click()
  await page.locator('.n-dropdown-menu').getByText(entry, { exact: true }).click()
}

it('a drama joins the team cloud on one machine and is opened on another', async () => {
  const { cloud, addStudio } = await openTeamWithCloudProcess()
  const titles = ['第1集：雨夜', '第2集：旧信', '第3集：灯塔']
  const chapters = titles.map((title, index) => aChapter({ id: `c${3 - index}`, title, content: `<p>${title}</p>` }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const a = await addStudio({ workspace: aPayload({ chapters, characters: [aHero()] }, { projects }), ...withAvatar })
  await work(a).getByText('仅本机').waitFor()
  await chooseInMenu(a, '加入团队云')
  await button(a.page, '加入并开始同步').click()
  await shown(a.page, '已上传到团队云并核验：3 集，18 字')
  await work(a).getByText('团队云正常').waitFor()
  await cloud.kill()
  await cloud.start()

  const b = await addStudio()
  await b.page.getByText('微短剧剧本 · 团队版本').waitFor()
  await button(b.page, '打开').click()
  await shown(b.page, OPENED)
  const order = 'SELECT title FROM chapters ORDER BY sort_order'
  expect(b.query(order)).toEqual(titles.map((title) => ({ title })))
  expect(await b.call('readAssetImage', { path: AVATAR })).toMatchObject({ success: true })

  const runs = [a, b].map((studio) =>
    studio.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' }),
  )
  const quiet = { result: { pulled: 0, pushed: 0, errors: [], warnings: [] } }
  expect(await Promise.all(runs)).toMatchObject([quiet, quiet])
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})

it('a work that has another name since comes back in an archive, and is known before it joins the team again', async () => {
  const { addStudio } = await openTeam()
  const a = await addStudio({ workspace: aPayload({ chapters: [aChapter()] }) })
  await shareWork(a, [])
  await chooseInMenu(a, '编辑项目信息')
  await field(a.page, '项目标题').fill('渡口')
  await button(a.page, '保存').click()
  await shown(a.page, '项目信息已更新')
  const file = join(a.filesDir, '渡口.pvan')
  await openSettings(a)
  await exportArchive(a, file)

  const b = await addStudio()
  await pickArchive(b, file)
  await startImport(b)
  await button(b.page, '返回我的作品').click()
  await chooseInMenu(b, '加入团队云')
  await button(b.page, '加入并开始同步').click()
  await b.page.getByRole('dialog', { name: '团队云里可能已有这部作品' }).getByText('已有一部“雾港来信”').waitFor()
})

it('an author sees failures, pauses, goes back in time, and puts a work away and brings it back', async () => {
  const { cloud, addStudio } = await openTeam()
  const characters = [aHero(), aCharacter({ id: 'friend', name: '周砚' })]
  const a = await addStudio({ workspace: aPayload({ chapters: [aChapter()], characters }), ...withAvatar })
  const b = await addStudio()
  cloud.fault({ path: '/media/', status: 500 })
  const upload = cloud.fault({ path: '/media/', stall: 'headers' })
  await chooseInMenu(a, '加入团队云')
  await button(a.page, '加入并开始同步').click()
  const dock = a.page.getByRole('region', { name: '团队云资源上传' })
  await dock.getByText('0 / 2 个资源').waitFor()
  upload.release()
  await a.page.getByText('作品已加入团队云，有文件没传上去，稍后会自动再传。').waitFor()
  await work(a).getByText('团队云正常').waitFor()
  await dock.waitFor({ state: 'detached' })
  await button(b.page, '刷新同步状态').click()
  await button(b.page, '打开').click()
  await shown(b.page, OPENED)

  const outage = cloud.fault({ path: API, close: 'at-once', times: Number.POSITIVE_INFINITY })
  await rename(a, '林夜')
  await work(a).getByText('同步失败').waitFor()
  outage.release()
  await work(a).getByText('团队云正常').waitFor()
  await expect.poll(() => nameAt(b)).toBe('林夜')

  const [bound] = a.query<{ id: string }>('SELECT cloud_project_id AS id FROM cloud_sync_projects')
  cloud.fault({ path: `${API}projects/${bound?.id}/patch`, status: 403 })
  await rename(a, '林霜')
  await work(a)
    .getByRole('button', { name: /同步失败/ })
    .click()
  await button(a.page, '重试同步').click()
  await shown(a.page, '云端同步重试完成')
  await a.page.getByRole('dialog').getByText('团队云正常').waitFor()

  await button(a.page, '仅在本机工作').click()
  await shown(a.page, '已切换为仅本机工作，团队同步已暂停')
  await button(a.page, '关闭').click()
  await rename(a, '周墨', 'friend')
  await rename(b, '林雾')
  await work(b).getByText('团队云正常').waitFor()
  const run = await a.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })
  expect(run).toMatchObject({ result: { warnings: [{ warning: '该项目已暂停团队同步，请先恢复团队同步' }] } })
  expect([nameAt(a), nameAt(a, 'friend'), nameAt(b, 'friend')]).toEqual(['林霜', '周墨', '周砚'])
  await chooseInMenu(a, '本机工作详情')
  await button(a.page, '恢复团队同步').click()
  await shown(a.page, '已恢复团队同步')
  await expect.poll(() => [nameAt(a), nameAt(b, 'friend')]).toEqual(['林雾', '周墨'])

  await button(a.page, '云端历史版本').click()
  await a.page.getByRole('listitem').filter({ hasText: '云端版本 1' }).getByRole('button', { name: '恢复' }).click()
  await a.page.locator('.n-dialog').getByRole('button', { name: '恢复' }).click()
  await shown(a.page, '已恢复团队云历史版本')
  await expect.poll(() => [nameAt(a), nameAt(b)]).toEqual(['林晚', '林晚'])
  await a.page.keyboard.press('Escape')
  await a.page.keyboard.press('Escape')

  await chooseInMenu(a, '删除项目')
  await button(a.page, '移到团队回收站').click()
  await shown(a.page, '已移到团队回收站并清理本机项目')
  await work(b).getByText('云项目在回收站').waitFor()
  await button(a.page, '团队回收站').click()
  await button(a.page, '恢复').click()
  await shown(a.page, '作品已恢复到团队云')
  await a.page.keyboard.press('Escape')
  await button(a.page, '打开').click()
  await shown(a.page, OPENED)
  await a.restart()
  await work(a).getByText('团队云正常').waitFor()
  await button(b.page, '刷新同步状态').click()
  await work(b).getByText('团队云正常').waitFor()
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})

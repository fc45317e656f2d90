import { aChapter, aCharacter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import { button, shown } from './harness/home'
import { APP_STORE, type Look } from './harness/interface'
import { openTeam, openTeamWithCloudProcess } from './harness/team'

const shot = (studio: Studio, name: string, look: Look = {}) => studio.screenshot(`/tmp/shots9/${name}.png`, look)

it('a drama joins the team cloud on one machine and is opened on another', async () => {
  const { cloud, addStudio } = await openTeamWithCloudProcess()
  const chapters = ['第1集：雨夜', '第2集：旧信', '第3集：灯塔'].map((title, index) =>
    aChapter({ id: `c${index + 1}`, title, content: `<p>${title}的正文。</p>` }),
  )
  const projects = [
    aProject({ projectKind: 'short-drama' }),
    aProject({ id: 'p2', title: '潮下盐', lastEdited: '2025-04-01T00:00:00Z' }),
    aProject({ id: 'p3', title: '离婚后，我继承了整条老街和一间没有名字的当铺', lastEdited: '2025-04-01T00:00:00Z' }),
  ]
  const workspace = aPayload(
    {},
    {
      projects,
      workspaces: {
        p1: aWorkspace({ chapters, characters: [aCharacter({ id: 'hero', name: '林晚' })] }),
        p2: aWorkspace({ chapters: [aChapter({ id: 'x1' })] }),
        p3: aWorkspace(),
      },
    },
  )
  const a = await addStudio({ workspace })
  const { page } = a
  const card = page.getByRole('article', { name: '雾港来信' })
  await card.getByText('仅本机').waitFor()
  await shot(a, '01-local', { size: 'wide' })
  await shot(a, '01-local-dark', { size: 'narrow', theme: 'dark' })
  await a.screenshot('/tmp/shots9/x.png', { size: 'wide', theme: 'light' })
  await card.getByRole('button', { name: '项目菜单' }).click()
  await page.getByText('加入团队云', { exact: true }).click()
  await shown(page, '加入并开始同步')
  await shot(a, '02-join')
  await button(page, '加入并开始同步').click()
  await page.getByText(/已上传到团队云并核验/).waitFor()
  await card.getByText('团队云正常').waitFor()
  await shot(a, '03-joined')
  await card.getByRole('button', { name: /团队云正常/ }).click()
  await shown(page, '团队云详情')
  await shot(a, '04-details')
  await shot(a, '04-details-dark', { theme: 'dark', size: 'narrow' })
  await button(page, '云端历史版本').click()
  await page.getByText('云端版本 1').waitFor()
  await shot(a, '05-histories')
  await cloud.kill()
  await cloud.start()

  const b = await addStudio()
  await b.page.getByText('微短剧剧本 · 团队版本').waitFor()
  await shot(b, '06-b-home', { size: 'wide' })
  await b.page.getByRole('button', { name: '打开' }).click()
  await shown(b.page, '云端作品已同步到本机，图片会在打开时自动加载')
  await shot(b, '07-b-opened')
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})

const API = '/api/desktop/workspace-sync/'
const work = ({ page }: Studio) => page.getByRole('article', { name: '雾港来信' })
const nameAt = (studio: Studio, id = 'hero') =>
  studio.query<{ name: string }>('SELECT name FROM characters WHERE id = ?', id)[0]?.name

async function rename(studio: Studio, name: string, id = 'hero') {
  await studio.page.evaluate(`${APP_STORE}.openProject('p1')`)
  await studio.page.evaluate(`${APP_STORE}.updateCharacter('${id}', { name: '${name}' })`)
  await studio.page.evaluate(`${APP_STORE}.backToProjects('p1')`)
  await studio.page.evaluate(`${APP_STORE}.persistWorkspace()`)
}

async function menu({ page }: Studio, entry: string) {
  await page.getByRole('button', { name: '项目菜单' }).click()
  await page.locator('.n-dropdown-menu').getByText(entry, { exact: true }).click()
}

it('an author sees failures, pauses, goes back in time, and puts a work away and brings it back', async () => {
  const { cloud, addStudio } = await openTeam()
  const characters = [aCharacter({ id: 'hero', name: '林晚' }), aCharacter({ id: 'friend', name: '周砚' })]
  const workspace = aPayload({ chapters: [aChapter()], characters })
  const [a, b] = [await addStudio({ workspace }), await addStudio()]
  await menu(a, '加入团队云')
  await button(a.page, '加入并开始同步').click()
  await work(a).getByText('团队云正常').waitFor()
  await button(b.page, '刷新同步状态').click()
  await button(b.page, '打开').click()
  await shown(b.page, '云端作品已同步到本机，图片会在打开时自动加载')
  await expect.poll(() => nameAt(b)).toBe('林晚')

  const outage = cloud.fault({ path: API, close: 'at-once', times: Number.POSITIVE_INFINITY })
  await rename(a, '林夜')
  await work(a).getByText('同步失败').waitFor()
  await shot(a, '10-failed')
  outage.release()
  await work(a).getByText('团队云正常').waitFor()
  await expect.poll(() => nameAt(b)).toBe('林夜')

  cloud.fault({ path: `${API}projects/`, status: 403 })
  await rename(a, '林霜')
  await work(a)
    .getByRole('button', { name: /同步失败/ })
    .click()
  await shot(a, '11-failed-details')
  await button(a.page, '重试同步').click()
  await shown(a.page, '云端同步重试完成')
  await a.page.getByRole('dialog').getByText('团队云正常').waitFor()

  await button(a.page, '仅在本机工作').click()
  await shown(a.page, '已切换为仅本机工作，团队同步已暂停')
  await shot(a, '12-paused')
  await button(a.page, '关闭').click()
  await rename(a, '周墨', 'friend')
  await rename(b, '林雾')
  await work(b).getByText('团队云正常').waitFor()
  const warnings = [{ warning: '该项目已暂停团队同步，请先恢复团队同步' }]
  const run = await a.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })
  expect(run).toMatchObject({ result: { warnings } })
  expect([nameAt(a), nameAt(a, 'friend'), nameAt(b, 'friend')]).toEqual(['林霜', '周墨', '周砚'])
  await work(a)
    .getByRole('button', { name: /仅本机工作/ })
    .click()
  await button(a.page, '恢复团队同步').click()
  await shown(a.page, '已恢复团队同步')
  await expect.poll(() => [nameAt(a), nameAt(b, 'friend')]).toEqual(['林雾', '周墨'])

  await button(a.page, '同步日志').click()
  await shot(a, '13-logs')
  await button(a.page, '关闭此对话框')
    .click()
    .catch(() => a.page.keyboard.press('Escape'))
  await button(a.page, '云端历史版本').click()
  await shot(a, '14-histories')
  await a.page.getByRole('listitem').filter({ hasText: '云端版本 1' }).getByRole('button', { name: '恢复' }).click()
  await a.page.locator('.n-dialog').getByRole('button', { name: '恢复' }).click()
  await shown(a.page, '已恢复团队云历史版本')
  await expect.poll(() => nameAt(a)).toBe('林晚')
  await expect.poll(() => nameAt(b)).toBe('林晚')
  await a.page.keyboard.press('Escape')
  await a.page.keyboard.press('Escape')

  await menu(a, '删除项目')
  await shot(a, '15-delete')
  await button(a.page, '移到团队回收站').click()
  await shown(a.page, '已移到团队回收站并清理本机项目')
  await work(b).getByText('云项目在回收站').waitFor()
  await button(a.page, '团队回收站').click()
  await shot(a, '16-recycle')
  await button(a.page, '恢复').click()
  await shown(a.page, '作品已恢复到团队云')
  await a.page.keyboard.press('Escape')
  await button(a.page, '打开').click()
  await shown(a.page, '云端作品已同步到本机，图片会在打开时自动加载')
  await a.restart()
  await work(a).getByText('团队云正常').waitFor()
  await button(b.page, '刷新同步状态').click()
  await work(b).getByText('团队云正常').waitFor()
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})

import { aChapter, aCharacter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { button, shown } from './harness/home'
import { openTeamWithCloudProcess } from './harness/team'

const shot = (studio: any, name: string, look: any = {}) => studio.screenshot(`/tmp/shots9/${name}.png`, look)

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

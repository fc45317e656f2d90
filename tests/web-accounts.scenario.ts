import { PAGE_KEY_HEADER } from '@shared/web-edition/page-proof'
import type { BrowserContext, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { button, createBlankProject, enterAtGate, shown, signInAtGate } from './harness/home'
import { APP_STORE } from './harness/interface'
import { TEST_ACCOUNT } from './harness/studio'
import { openTeam, TEAM_MEMBERS } from './harness/team'
import { callWeb, openWeb, openWebOnCloudProcess } from './harness/web'

const [OTHER] = TEAM_MEMBERS as [typeof TEST_ACCOUNT]

/** Puts the cloud's address in place of what the build was given, and a site beside it that knows one author. */
async function actAsOfficialSite(context: BrowserContext, origin: string) {
  const site = { account: undefined as typeof TEST_ACCOUNT | undefined, logins: [] as string[] }
  await context.route(
    ({ pathname }) => !pathname.includes('.') && !pathname.startsWith('/api/'),
    async (route) => {
      const url = new URL(route.request().url())
      if (url.pathname === '/zh/login') {
        site.logins.push(url.searchParams.get('callbackUrl') ?? '')
        return route.fulfill({ contentType: 'text/html', body: '<h1>site login</h1>' })
      }
      const response = await route.fetch()
      const page = await response.text()
      await route.fulfill({
        response,
        body: page.replace('name="official-web-origin" content=""', `name="official-web-origin" content="${origin}"`),
      })
    },
  )
  await context.route('**/api/portal/auth/session-sync', async (route) => {
    if (!site.account) return route.fulfill({ status: 401, json: {} })
    const csrf = (await context.cookies()).find(({ name }) => name === 'vq_csrf_token')?.value ?? ''
    const response = await route.fetch({
      url: `${origin}/api/vq-web/auth/login`,
      headers: { ...route.request().headers(), 'x-vq-protocol-version': '7', 'x-vq-csrf-token': csrf },
      postData: JSON.stringify(site.account),
    })
    const pageKey = response.headers()[PAGE_KEY_HEADER] ?? ''
    await route
      .request()
      .frame()
      .evaluate((key) => localStorage.setItem('vq-web:page-key', key), pageKey)
    await route.fulfill({ response })
  })
  return site
}

test('another author in the same browser sees nothing of the first one, in no tab', async () => {
  const { openBrowser } = await openWebOnCloudProcess()
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  const leftOpen = await openTab()
  await createBlankProject(page, '长夜')
  await shown(page, '作品概览')
  await leftOpen.reload()
  await shown(leftOpen, '长夜')
  // Its editor holds words that it has not reported when the other tab signs out.
  const chapter = await leftOpen.evaluate<{ projectId: string; chapterId: string }>(`(async (store) => {
    const [{ id: projectId }] = store.projects
    await store.ensureProjectWorkspace(projectId)
    const [{ id: chapterId }] = store.getProjectWorkspace(projectId).chapters
    await store.ensureChapterBodiesLoaded([chapterId], projectId)
    let words = '最后一句'
    store.registerEditorFlush(() => store.updateChapter(chapterId, { content: '<p>' + (words += '。') + '</p>' }, { projectId }))
    return { projectId, chapterId }
  })(${APP_STORE})`)

  await button(page, '返回我的作品').click()
  await button(page, '设置').click()
  await button(page, '退出登录').click()
  await shown(page, '请登录后继续使用')
  await shown(leftOpen, '请登录后继续使用')
  // It was saved before; what came later waits in this browser.
  const elsewhere = await (await openBrowser()).openTab()
  const readText = async (tab: Page) => {
    const answer = await callWeb(tab, 'readChapterFromDb', chapter)
    return answer.success ? answer.result.content : ''
  }
  const saved = await readText(elsewhere)
  expect(saved).toContain('最后一句')
  await elsewhere.close()
  await enterAtGate(page, OTHER)
  await shown(page, '还没有作品')
  await shown(leftOpen, '还没有作品')

  await button(page, '设置').click()
  await button(page, '退出登录').click()
  await signInAtGate(page, { ...TEST_ACCOUNT, password: 'wrong' })
  await shown(page, '账号或密码不正确')
  await signInAtGate(page, TEST_ACCOUNT)
  await shown(page, '长夜')
  await shown(leftOpen, '长夜')
  await expect.poll(() => readText(page)).toMatch(`${saved.slice(0, -4)}。`)
  expect(errors).toEqual([])
})

test('an author whose sign-in was ended by the cloud signs in again, and finds the works', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '长夜')
  await shown(page, '作品概览')
  await cloud.revokeSessions()
  await page.reload()
  await shown(page, '请登录后继续使用')
  await signInAtGate(page, { ...TEST_ACCOUNT, password: 'wrong' })
  await shown(page, '账号或密码不正确')
  await signInAtGate(page, TEST_ACCOUNT)
  await shown(page, '长夜')
  expect(errors).toEqual([])
})

test('on the official site the studio follows the sign-in of the site', async () => {
  const { cloud, openBrowser } = await openWebOnCloudProcess()
  const { context } = await openBrowser()
  const site = await actAsOfficialSite(context, cloud.url)
  await context.clearCookies({ name: /session/ })

  const page = await context.newPage()
  await page.goto(`${cloud.url}/bgm-guide?a=1`)
  await shown(page, 'site login')
  // A login that fails must not send the page round in circles.
  await page.goto(`${cloud.url}/projects`)
  await page.getByRole('link', { name: '前往官网登录' }).waitFor()
  expect(site.logins).toEqual(['/bgm-guide?a=1'])

  site.account = TEST_ACCOUNT
  await page.reload()
  await shown(page, '还没有作品')
})

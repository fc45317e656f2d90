import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { SESSION_FILES } from '@main/cloud/session/files'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { manuscript, openChapter, storedBody, typeAtEnd } from './harness/chapter-studio'
import { button, chooseSetting, field, shown, signInAtGate } from './harness/home'
import { TEST_ACCOUNT } from './harness/studio'

test('a sign-in survives a hard stop and the loss of its primary file, and leaves no secret in the clear', async () => {
  const studio = await openStudio()
  const { cloud, userDataDir } = studio
  await studio.call('setDuskmereScope', { activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
  await studio.killHost()
  await rm(join(userDataDir, 'auth', SESSION_FILES.primary))
  await cloud.expireAccessTokens()

  await studio.start()
  expect(await studio.call('fetchDuskmereModels', undefined)).toMatchObject({ success: true })
  const login = await cloud.waitForRequest('/api/desktop/auth/login')
  const headers = cloud.requestsTo('/api/user/models').at(-1)?.headers
  expect(headers).toMatchObject({ 'x-device-id': login.body.deviceId, 'x-team-id': 'team-drama' })
  await studio.quit()

  const refresh = await cloud.waitForRequest('/api/desktop/auth/refresh')
  const secrets = [
    TEST_ACCOUNT.password,
    String(refresh.body.refreshToken),
    String(headers?.authorization).replace('Bearer ', ''),
  ]
  const holdsSecret = (content: string | Buffer) => secrets.some((secret) => content.includes(secret))
  expect(holdsSecret(studio.output)).toBe(false)
  for (const entry of await readdir(userDataDir, { recursive: true, withFileTypes: true })) {
    if (entry.isFile()) expect(holdsSecret(await readFile(join(entry.parentPath, entry.name))), entry.name).toBe(false)
  }
})

test('whoever signs in again is in the team that he had chosen', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  await button(page, '设置').click()
  await chooseSetting(page, '组织团队', '短剧组')
  await shown(page, '组织团队已切换')
  const refuse = async () => {
    await cloud.revokeSessions()
    await studio.call('fetchDuskmereModels', undefined)
  }
  for (const end of [() => button(page, '退出登录').click(), refuse]) {
    await end()
    await page.locator('input[type="password"]').waitFor()
    await signInAtGate(page, TEST_ACCOUNT)
    await page.getByRole('banner').getByText('短剧组').waitFor()
    await studio.call('fetchDuskmereModels', undefined)
    expect(cloud.requestsTo('/api/user/models').at(-1)?.headers['x-team-id']).toBe('team-drama')
  }
})

test('the first refusal of an ended session brings the gate, and the page is there again after it', async () => {
  const studio = await openStudio({
    workspace: aPayload({ chapters: [aChapter({ id: 'c1', content: '<p>雨停了。</p>' })] }),
  })
  const message = field(studio.page, '给创作助理的消息')
  await openChapter(studio, 'c1')
  await message.fill('这一段太平了')
  await manuscript(studio).focus()
  await studio.cloud.revokeSessions()
  await typeAtEnd(studio, '她上了船。')
  expect(await studio.call('fetchDuskmereModels', undefined)).toMatchObject({ success: false })
  await studio.page.locator('input[type="password"]').waitFor()
  expect(storedBody(studio, 'c1')).toBe('<p>雨停了。她上了船。</p>')
  await signInAtGate(studio.page, TEST_ACCOUNT)
  expect(await message.inputValue()).toBe('这一段太平了')

  await studio.page.evaluate(`location.hash = '#/wizard'`)
  await field(studio.page, '作品名称').fill('夜航')
  await studio.cloud.revokeSessions()
  expect(await studio.call('fetchDuskmereModels', undefined)).toMatchObject({ success: false })
  await signInAtGate(studio.page, TEST_ACCOUNT)
  expect(await field(studio.page, '作品名称').inputValue()).toBe('夜航')
})

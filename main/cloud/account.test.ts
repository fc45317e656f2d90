import { cpSync } from 'node:fs'
import { createServer } from 'node:http'
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import { listen } from '@local-cloud/listen'
import { startLocalCloud } from '@local-cloud/start'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { createAccountScope } from '@main/long-text-decomposition/host/account-scope'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type ReadImageModels, registerAccountChannels } from './channels'
import { createRuntimeConfigReader } from './images/runtime/config'
import { AUTHOR, startCloudAndClient, startSignedIn } from './testing'

const LOGIN = '/api/desktop/auth/login'
const REFRESH = '/api/desktop/auth/refresh'
const ME = '/api/desktop/auth/me'
const DRAMA_TEAM = { activeOrganizationId: 'org-local', activeTeamId: 'team-drama' }
const OTHER = { username: '苏然', password: 'other' }

test('the account channels sign in, change the team and sign out, one change at a time', async () => {
  const { cloud, client } = await startCloudAndClient()
  const channels = createMemoryChannels()
  const account = createAccountScope(client, { stop: async () => {}, kill: () => {} })
  const readImageModels = vi.fn<ReadImageModels>().mockRejectedValue(new Error('没有画布线路'))
  registerAccountChannels(channels, client, account.withScopeTransition, readImageModels)
  const { invoke } = channels
  expect(await invoke('getDuskmereSession', undefined)).toEqual({ success: true, result: null })
  expect(await invoke('loginDuskmere', { username: '  ', password: 'x' })).toMatchObject({
    error: '请输入砚舟写作账号和密码。',
  })
  expect(await invoke('loginDuskmere', { ...AUTHOR, cloudBaseUrl: 'http://cloud.test' })).toMatchObject({
    error: expect.stringContaining('https'),
  })
  expect(cloud.requests).toEqual([])

  const held = cloud.fault({ path: LOGIN, stall: 'answer' })
  const login = invoke('loginDuskmere', AUTHOR)
  expect(await invoke('logoutDuskmere', undefined)).toMatchObject({ error: '账号切换正在进行，请稍后重试' })
  held.release()
  expect(await login).toMatchObject({ result: { user: { name: '林晚' }, activeTeamId: 'team-novel' } })
  expect(await invoke('loginDuskmere', { ...AUTHOR, password: 'wrong' })).toMatchObject({ error: '账号或密码不正确' })

  expect(await invoke('setDuskmereScope', { ...DRAMA_TEAM, activeTeamId: 'x' })).toMatchObject({
    error: '当前账号不属于该团队，请刷新账号状态后重试。',
  })
  expect(await invoke('setDuskmereScope', DRAMA_TEAM)).toMatchObject({ result: DRAMA_TEAM })
  for (const wrong of [undefined, 7, { activeOrganizationId: 'org-local', activeTeamId: { id: 'team-novel' } }]) {
    expect(await invoke('setDuskmereScope', wrong as never)).toMatchObject({
      error: expect.stringContaining('团队无效'),
    })
  }
  expect(await client.getDuskmerePublicSession()).toMatchObject(DRAMA_TEAM)
  // Pages hear of it, since the team pays for what they order next.
  const payers = channels.events('onPayerTold')
  expect(payers).toEqual([expect.stringContaining('team-novel'), expect.stringContaining('team-drama')])
  expect(await invoke('fetchDuskmereModels', undefined)).toMatchObject({
    result: {
      models: cloud.models.llm,
      preferredModel: cloud.models.llm[0]?.value,
    },
  })
  expect(cloud.requests.at(-1)?.headers['x-team-id']).toBe('team-drama')
  const offered = { value: 'line::painter', label: '作图', image: { topImage: true } }
  readImageModels.mockResolvedValue([{ value: 'line::canvas', label: '仅画布', image: { isDefault: true } }, offered])
  expect(await invoke('fetchDuskmereModels', undefined)).toMatchObject({
    result: { imageModels: [offered], preferredImageModel: 'line::painter' },
  })
  expect(await invoke('setDuskmereScope', {})).toMatchObject({ result: { activeTeamId: 'team-novel' } })

  cloud.fault({ close: 'at-once' })
  expect(await invoke('logoutDuskmere', undefined)).toEqual({ success: true })
  expect(await invoke('refreshDuskmereMe', undefined)).toMatchObject({
    error: expect.stringMatching(/请先登录.*请重新登录/),
  })
})

test('each account returns to the team that it chose last, also in a copy of the data folder', async () => {
  const { client, startClient, directory } = await startSignedIn()
  await client.setDuskmereActiveScope(DRAMA_TEAM)
  await client.logoutDuskmere()
  expect(await client.loginDuskmere(OTHER)).toMatchObject({ activeTeamId: 'team-novel' })
  await client.logoutDuskmere()
  const copy = temporaryDirectory()
  cpSync(directory, copy, { recursive: true })
  for (const next of [client, startClient({ directory: copy })])
    expect(await next.loginDuskmere(AUTHOR)).toMatchObject(DRAMA_TEAM)
})

test('neither a late nor an incomplete sign-in answer is saved', async () => {
  const { cloud, client } = await startCloudAndClient()
  cloud.fault({ status: 200, body: { user: { id: 'u' }, memberships: [], tokens: { accessToken: 'a' } } })
  await expect(client.loginDuskmere(AUTHOR)).rejects.toThrow('不完整')
  const held = cloud.fault({ path: LOGIN, stall: 'answer' })
  const late = client.loginDuskmere(AUTHOR)
  await cloud.waitForRequest(LOGIN, 2)
  const session = await client.loginDuskmere(OTHER)
  held.release()
  await expect(late).rejects.toMatchObject({ code: 'AUTH_SESSION_OPERATION_SUPERSEDED' })
  expect(await client.getDuskmerePublicSession()).toEqual(session)
})

test('a slow sign-out does not end the session that follows it', async () => {
  const { cloud, client, startClient } = await startSignedIn()
  const changes: unknown[] = []
  client.onAccountChange((session) => changes.push(session?.user.name))
  const held = cloud.fault({ path: '/api/desktop/auth/logout', stall: 'answer' })
  const logout = client.logoutDuskmere()
  await cloud.waitForRequest('/api/desktop/auth/logout')
  const session = await client.loginDuskmere(OTHER)
  held.release()
  await logout
  expect(await startClient().getDuskmerePublicSession()).toEqual(session)
  expect(changes).toEqual([undefined, '苏然'])
})

test('ten refused calls share one refresh, and a team chosen meanwhile survives it', async () => {
  const { cloud, client } = await startSignedIn()
  await cloud.expireAccessTokens()
  const held = cloud.fault({ path: REFRESH, stall: 'answer' })
  const calls = Promise.all(Array.from({ length: 10 }, () => client.duskmereCloudFetch(ME)))
  await cloud.waitForRequest(REFRESH)
  await client.setDuskmereActiveScope(DRAMA_TEAM)
  held.release()
  expect((await calls).every(({ ok }) => ok)).toBe(true)
  expect(cloud.requestsTo(REFRESH)).toHaveLength(1)
  expect(await client.getDuskmerePublicSession()).toMatchObject(DRAMA_TEAM)
})

test('a clock that runs ahead does not make every request renew the session', async () => {
  const { cloud, client } = await startSignedIn({ accessTokenSeconds: 50 })
  cloud.fault({ path: REFRESH, headers: { date: new Date(Date.now() - 3_600_000).toUTCString() }, times: 9 })
  for (let request = 0; request < 3; request++) await client.fetchDuskmereMe()
  expect(cloud.requestsTo(REFRESH)).toHaveLength(1)
})

test('a refresh whose answers were lost is repeated after a restart under the same operation id', async () => {
  const { cloud, client, startClient } = await startSignedIn({ accessTokenSeconds: 50 })
  cloud.fault({ path: REFRESH, close: 'before-answer', times: 3 })
  await expect(client.fetchDesktopBalance()).rejects.toThrow('刷新砚舟写作登录令牌失败：raw-http ECONNRESET')
  const session = await startClient().ensureDuskmereSession()
  expect(session.pendingRefreshOperationId).toBeUndefined()
  const ids = cloud.requestsTo(REFRESH).map(({ body }) => body.operationId)
  expect(ids).toEqual(Array(4).fill(ids[0]))
})

test.each([
  [{ status: 503, times: 3 }, '砚舟写作刷新登录失败：本地云模拟故障（503）', true],
  [
    { status: 401, body: { error: { details: { authCode: 'BUSY' }, message: '稍候' } } },
    '刷新砚舟写作登录失败：稍候',
    true,
  ],
  [{ status: 200, body: '<html>' }, '不完整', true],
  [{ status: 403, body: { authCode: 'DESKTOP_AUTH_ACCOUNT_DISABLED' } }, '登录状态已失效', false],
  [undefined, '登录状态已失效', false],
])('only a terminal refusal of the refresh signs out: %j', async (fault, message, staysSignedIn) => {
  const { cloud, client, startClient } = await startSignedIn()
  await cloud.revokeSessions()
  if (fault) cloud.fault({ path: REFRESH, ...fault })
  await expect(client.fetchDuskmereMe()).rejects.toMatchObject({
    message: expect.stringContaining(message),
    code: staysSignedIn ? 'AUTH_SESSION_REFRESH_FAILED' : 'AUTH_SESSION_EXPIRED',
  })
  expect(Boolean(await startClient().getDuskmerePublicSession())).toBe(staysSignedIn)
})

test('late answers for one account do not touch the account that signed in meanwhile', async () => {
  const { cloud, client } = await startSignedIn()
  const revoked = { status: 401, body: { authCode: 'DESKTOP_AUTH_SESSION_REVOKED' } }
  const held = [
    cloud.fault({ path: ME, stall: 'answer' }),
    cloud.fault({ path: '/api/user/balance', stall: 'answer' }),
    cloud.fault({ path: REFRESH, stall: 'answer', ...revoked }),
    cloud.fault({ path: '/api/write', stall: 'answer', status: 401 }),
  ]
  const outcomes = Promise.allSettled([
    client.fetchDuskmereMe(),
    client.fetchDesktopBalance(),
    client.ensureDuskmereSession({ forceRefresh: true }),
    client.duskmereCloudFetch('/api/write', { method: 'POST' }),
  ])
  await cloud.waitForRequest('/api', 5)
  const session = await client.loginDuskmere(OTHER)
  for (const fault of held) fault.release()
  expect(await outcomes).toMatchObject([
    { value: session },
    { reason: { message: 'Cloud balance account changed' } },
    { reason: { code: 'CLOUD_SCOPE_CHANGED' } },
    { value: { status: 401 } },
  ])
  expect(cloud.requestsTo('/api/write')).toHaveLength(1)
  expect(await client.getDuskmerePublicSession()).toEqual(session)
})

test('a re-read takes the new memberships, but nothing from a refusal', async () => {
  const { cloud, client, session } = await startSignedIn()
  const memberships = session.memberships.slice(1)
  cloud.fault({ status: 500, body: { memberships: [], message: '维护中' } })
  await expect(client.fetchDuskmereMe()).rejects.toThrow('维护中')
  cloud.fault({ status: 200, body: { memberships } })
  expect(await client.fetchDuskmereMe()).toEqual({ ...session, memberships, ...DRAMA_TEAM })
  expect(await client.fetchDesktopBalance()).toMatchObject({ currency: 'CNY', mode: 'OFF' })
})

test('a sign-in at another cloud than that of the settings is told of, until the author signs out', async () => {
  const { client, startClient, cloud } = await startSignedIn()
  const { cloud: next } = await startCloudAndClient()
  const channelsOf = (cloudClient: typeof client) => {
    const channels = createMemoryChannels()
    registerAccountChannels(
      channels,
      cloudClient,
      (change) => change(),
      async () => [],
    )
    return channels
  }
  expect(await channelsOf(client).invoke('getDuskmereSession', undefined)).not.toHaveProperty('result.cloudOfSettings')
  const { invoke } = channelsOf(startClient({ defaultBaseUrl: next.url }))
  const session = { cloudBaseUrl: cloud.url, cloudOfSettings: next.url }
  expect(await invoke('getDuskmereSession', undefined)).toMatchObject({ result: session })
  await invoke('logoutDuskmere', undefined)
  expect(await invoke('loginDuskmere', AUTHOR)).toMatchObject({ result: { cloudBaseUrl: next.url } })
})

test('a new local cloud gives the account its former id, by which this machine knows its jobs', async () => {
  const { startClient, client, session } = await startSignedIn()
  const { cloud: next } = await startCloudAndClient()
  // The key of the stored tokens is in no backup.
  const credentials = createMemoryCredentials()
  const restored = startClient({ credentials, defaultBaseUrl: next.url })
  expect(await restored.getDuskmerePublicSession()).toBeNull()
  expect((await restored.loginDuskmere({ ...AUTHOR, cloudBaseUrl: next.url })).user.id).toBe(session.user.id)
  expect((await client.loginDuskmere({ ...OTHER, cloudBaseUrl: next.url })).user.id).not.toBe(session.user.id)
})

test('a stranger on the port of a local cloud that has ended hears neither token nor password', async () => {
  const dataDir = temporaryDirectory()
  const { cloud, client } = await startSignedIn({ dataDir })
  await cloud.stop()
  await expect(client.duskmereCloudFetch('/api/user/balance')).rejects.toThrow()
  const heard: string[] = []
  const stranger = createServer((request, response) => {
    heard.push(request.url ?? '')
    response.end('{}')
  })
  await listen(stranger, Number(new URL(cloud.url).port))
  await expect(client.duskmereCloudFetch('/api/user/balance')).rejects.toThrow('本地云已停止')
  await expect(client.ensureDuskmereSession({ forceRefresh: true })).rejects.toThrow('本地云已停止')
  await expect(client.loginDuskmere(AUTHOR)).rejects.toThrow('本地云已停止')
  const readRuntimeConfig = createRuntimeConfigReader('token', client.assertCloudPresent)
  await expect(readRuntimeConfig(cloud.url)).rejects.toThrow('本地云已停止')
  expect(heard.filter((path) => !path.startsWith('/api/local-cloud/identity'))).toEqual([])

  stranger.closeAllConnections()
  await new Promise((resolve) => stranger.close(resolve))
  onTestFinished((await startLocalCloud({ dataDir })).stop)
  expect((await client.duskmereCloudFetch('/api/user/balance')).ok).toBe(true)
})

test('a name that a local cloud does not know is told before it becomes an account', async () => {
  const { client } = await startSignedIn()
  const mistyped = { ...AUTHOR, username: `${AUTHOR.username}1`, asksBeforeNew: true }
  const question = `本机没有“${mistyped.username}”这个账号。再按一次登录就新建。`
  await expect(client.loginDuskmere(mistyped)).rejects.toThrow(question)
  await client.loginDuskmere({ ...AUTHOR, asksBeforeNew: true })
  await expect(client.loginDuskmere(mistyped)).rejects.toThrow(question)
  expect((await client.loginDuskmere(mistyped)).user.name).toBe(mistyped.username)
})

test('a forgotten password of a local cloud is set anew by whom it belongs to, and by nobody else', async () => {
  const { cloud, client } = await startSignedIn()
  const forgotten = { ...AUTHOR, password: 'another one' }
  await expect(client.loginDuskmere(forgotten)).rejects.toThrow('账号或密码不正确')
  const body = JSON.stringify({ ...forgotten, deviceId: 'd', setsPassword: true })
  expect((await fetch(cloud.url + LOGIN, { method: 'POST', body })).status).toBe(403)
  await client.loginDuskmere({ ...forgotten, setsPassword: true })
  await client.loginDuskmere(forgotten)
  await expect(client.loginDuskmere(AUTHOR)).rejects.toThrow('账号或密码不正确')
})

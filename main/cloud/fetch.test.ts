import { Readable } from 'node:stream'
import { deflateRawSync, deflateSync, gzipSync } from 'node:zlib'
import type { Fault } from '@local-cloud/faults'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { deferred } from '@shared/async/waits'
import { cloudScopeOf, PAYER_CHANGED } from '@shared/cloud/scope'
import { expect, test, vi } from 'vitest'
import { readErrorText } from './answers'
import { withBillingProject } from './headers'
import { withOnePayer } from './payer'
import { startCloudAndClient, startSignedIn } from './testing'
import { rawHttpRequest } from './transport/raw'
import type { CloudRequestInit } from './transport/request'

const PROJECT = '/api/desktop/workspace-sync/projects/p1'
const [RAW, STANDARD, POOLED] = ['raw-http', 'standard-fetch', 'pooled-fetch']

vi.spyOn(console, 'warn').mockImplementation(() => {})

test.each([{ close: 'in-body' }, { status: 200, body: '<html>' }] as const)(
  'an author without a sound connection is told so by the model list (%j)',
  async (fault) => {
    const { cloud, client } = await startSignedIn()
    cloud.fault({ path: '/api/user/models', ...fault })
    await expect(client.fetchDuskmereUserModels()).rejects.toThrow('获取砚舟写作模型列表失败：网络连接中断')
  },
)

test('a request carries the account, the device and the billed project', async () => {
  const { cloud, client, session } = await startSignedIn()
  const form = new FormData()
  form.set('projectId', 'form')
  await withBillingProject('p1', async () => {
    await client.duskmereCloudFetch('/api/desktop/auth/me', { headers: { authorization: 'mine' } })
    await client.duskmereCloudFetch('/api/user/models')
    await client.duskmereCloudFetch('/api/desktop/x', {}, { billingProjectId: 'p2' })
  })
  await client.duskmereCloudFetch('/api/desktop/x', { method: 'POST', body: form }, { longImageTransport: true })
  const sent = cloud.requests.slice(1)
  expect(sent[0]?.headers).toMatchObject({
    authorization: `Bearer ${(await client.ensureDuskmereSession()).accessToken}`,
    'x-device-id': session.deviceId,
    'x-client-version': '1.2.3',
    'x-device-label': `plotvane/1.2.3 (${process.platform})`,
    'x-organization-id': 'org-local',
    'x-vq-billing-project-name': encodeURIComponent('作品 p1'),
  })
  expect(sent.map(({ headers }) => headers['x-vq-billing-project-id'])).toEqual(['p1', undefined, 'p2', 'form'])
  expect(sent[3]?.text).toContain('name="projectId"')
})

test.each<[string, CloudRequestInit, Array<string | undefined>]>([
  [`${PROJECT}/changes`, {}, [RAW, STANDARD, RAW]],
  [`${PROJECT}/realtime?after=1`, {}, [POOLED, STANDARD, RAW]],
  [`${PROJECT}/patch`, { method: 'POST', body: '{"operationId":"op"}' }, [RAW, STANDARD, RAW]],
  [`${PROJECT}/patch`, { method: 'POST', body: '{}' }, [POOLED]],
  [
    '/api/projects/p1/asset-library/items/7',
    { method: 'delete', headers: { 'X-Idempotency-Key': 'k' } },
    [RAW, STANDARD, RAW],
  ],
  ['/api/desktop/seedance/tasks?recoveryList=1', {}, [RAW]],
  ['/api/desktop/seedance/tasks?limit=1', {}, [undefined]],
])('%s %j goes by %j when connections break', async (path, init, transports) => {
  const { cloud, client } = await startSignedIn()
  cloud.fault({ close: 'at-once', times: Number.POSITIVE_INFINITY })
  const error = await client.duskmereCloudFetch(path, init).catch((thrown) => thrown)
  const sent = cloud.requests.slice(1).map(({ headers }) => headers)
  expect(sent.map((headers) => headers['x-client-transport'])).toEqual(transports)
  if (path.includes('seedance')) return expect(error.code).not.toBe('CLOUD_TRANSPORT_ERROR')
  expect(error.code).toBe('CLOUD_TRANSPORT_ERROR')
  for (const [index, headers] of sent.entries()) {
    expect(headers['x-client-request-attempt']).toBe(String(index + 1))
    expect(error.message).toContain(`requestId=${headers['x-client-request-id']}）`)
  }
})

test('nothing is sent under a changed team or to a path that leads up, and a spent stream is not sent again', async () => {
  const { cloud, client, session } = await startSignedIn()
  await client.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
  await expect(
    client.duskmereCloudFetch(`${PROJECT}/changes`, {}, { expectedScope: cloudScopeOf(session) }),
  ).rejects.toMatchObject({
    code: 'CLOUD_SCOPE_CHANGED',
    requestNotSent: true,
  })
  for (const id of ['..', '%2E%2e']) {
    await expect(client.duskmereCloudFetch(`${PROJECT}/${id}?all=1`), id).rejects.toThrow('云端请求路径无效')
  }
  cloud.fault({ status: 401 })
  const refused = await client.duskmereCloudFetch('/upload', {
    method: 'POST',
    body: Readable.from([Buffer.from('正文')]),
  })
  expect(refused.status).toBe(401)
  expect(cloud.requests.slice(1).map(({ path }) => path)).toEqual(['/upload', '/api/desktop/auth/refresh'])
})

test('what one team has begun orders nothing from the next, reads what is paid for, and lets the works travel', async () => {
  const { cloud, client } = await startSignedIn()
  const post = (path: string) => client.duskmereCloudFetch(path, { method: 'POST', body: '{}' })
  const ended = deferred<void>()
  let later: Promise<unknown> | undefined
  await withOnePayer(async () => {
    await post('/api/desktop/humanize')
    await client.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
    await expect(withOnePayer(() => post('/api/desktop/humanize'))).rejects.toThrow(PAYER_CHANGED)
    for (const path of ['/api/desktop/task-status', `${PROJECT}/patch`]) await post(path)
    later = ended.promise.then(() => post('/api/desktop/humanize'))
  })
  ended.resolve()
  await later
  const paths = cloud.requests.slice(1).map(({ path }) => path)
  expect(paths).toEqual([
    '/api/desktop/humanize',
    '/api/desktop/task-status',
    `${PROJECT}/patch`,
    '/api/desktop/humanize',
  ])
})

test('a signed address gets no account header and is tried on every transport', async () => {
  const { cloud, client } = await startSignedIn()
  cloud.fault({ close: 'at-once', times: 2 })
  cloud.fault({ status: 200, body: 'picture' })
  expect(await (await client.duskmereFetchSignedUrl(`${cloud.url}/file`, {})).text()).toBe('picture')
  await client.duskmereUploadToSignedUrl(`${cloud.url}/file`, {
    method: 'PUT',
    body: Readable.from([Buffer.from('bytes')]),
  })
  expect(cloud.requestsTo('/file').map(({ headers, text }) => [headers.authorization, text])).toEqual(
    ['', '', '', 'bytes'].map((text) => [undefined, text]),
  )
  for (const address of ['http://storage.invalid/file', 'https://127.0.0.1:1/file', 'http://127.0.0.1:1/file'])
    await expect(client.duskmereFetchSignedUrl(address, {}), address).rejects.toThrow('不安全')
})

test('a signed address can lead on within the cloud, and to no other port of this machine', async () => {
  const { cloud, client } = await startSignedIn()
  const { cloud: stranger } = await startCloudAndClient()
  const leadTo = (location: string, times = 1) =>
    cloud.fault({ path: '/file', status: 307, headers: { location }, times })
  leadTo('/moved')
  cloud.fault({ path: '/moved', status: 200, body: 'picture' })
  expect(await (await client.duskmereFetchSignedUrl(`${cloud.url}/file`, {})).text()).toBe('picture')
  leadTo(`${stranger.url}/private`, 3)
  await expect(client.duskmereFetchSignedUrl(`${cloud.url}/file`, {})).rejects.toThrow('不安全')
  leadTo(`${stranger.url}/private`)
  const upload = client.duskmereUploadToSignedUrl(`${cloud.url}/file`, { method: 'PUT', body: 'bytes' })
  await expect(upload).rejects.toThrow('不安全')
  expect(stranger.requestsTo('/private')).toEqual([])
})

test.each([
  ['gzip', gzipSync('正文')],
  ['deflate', deflateSync('正文')],
  ['deflate', deflateRawSync('正文')],
])('the raw transport decodes %s', async (encoding, body) => {
  const { cloud } = await startCloudAndClient()
  cloud.fault({ status: 200, body, headers: { 'content-encoding': encoding } })
  const response = await rawHttpRequest(cloud.url)
  expect([await response.text(), response.headers.get('content-encoding')]).toEqual(['正文', null])
})

test.each<[Fault, object, string, string]>([
  [{ stall: 'headers' }, { headersTimeoutMs: 20 }, 'ETIMEDOUT', 'headers timeout after 20ms'],
  [{ stall: 'body' }, { bodyIdleTimeoutMs: 20 }, 'ETIMEDOUT', 'body timeout after 20ms'],
  [{ close: 'in-body' }, {}, 'ECONNRESET', 'before complete body'],
  [{ headers: { 'content-encoding': 'gzip' } }, {}, 'EBADRESPONSE', 'failed to decode gzip'],
])('the raw transport fails on %j', async (fault, limits, code, detail) => {
  const { cloud } = await startCloudAndClient()
  cloud.fault(fault)
  await expect(rawHttpRequest(cloud.url, {}, limits)).rejects.toMatchObject({
    name: 'RawHttpTransportError',
    code,
    message: expect.stringContaining(detail),
  })
})

test('the raw transport hands an event stream over while it flows, until it is aborted', async () => {
  const { cloud } = await startCloudAndClient()
  cloud.fault({ status: 200, body: 'data: 1\n\n', keepOpen: true, headers: { 'content-type': 'text/event-stream' } })
  const stop = new AbortController()
  const response = await rawHttpRequest(cloud.url, { signal: stop.signal })
  const text = response.text()
  stop.abort()
  await expect(text).rejects.toThrow('request aborted')
  expect(await cloud.requests[0]?.ended).toEqual({ closedByClient: true })
})

test('a time limit gives its own message, an abort the reason of the caller', async () => {
  const { cloud } = await startCloudAndClient()
  cloud.fault({ stall: 'headers', times: 3 })
  const send = (signal: AbortSignal) => rawHttpRequest(cloud.url, { signal })
  await expect(withTimeoutSignal(20, '超时了', send)).rejects.toThrow(/^超时了$/)
  const caller = new AbortController()
  const call = withTimeoutSignal(1e9, '超时了', send, caller.signal)
  caller.abort('stopped')
  await expect(call).rejects.toBe('stopped')
})

test.each([
  ['', '502 Bad Gateway（请求ID：header）'],
  ['upstream down', 'upstream down（请求ID：header）'],
  ['<html><title>502</title></html>', '云端服务返回了异常页面（502 Bad Gateway），请稍后重试。（请求ID：header）'],
  ['{"error":{"message":"余额不足"},"request_id":" body "}', '余额不足（请求ID：body）'],
])('the error text of %j', async (body, text) => {
  const response = new Response(body, { status: 502, statusText: 'Bad Gateway', headers: { 'x-request-id': 'header' } })
  expect(await readErrorText(response)).toBe(text)
})

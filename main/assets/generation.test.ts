import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { AUTHOR } from '@main/cloud/testing'
import { createImageGenerator } from '@main/images/generate'
import { createOpenOrders } from '@main/support/open-orders'
import { ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aPayload } from '@shared/testing/builders'
import { CHARACTER_ASSET_SHEET_PROMPT } from '@shared/visual-style/character-prompts'
import { waitFor } from '@tests/waits'
import { expect, test } from 'vitest'
import { AN_ORDER, aPicture, pngDataUrl, startTestAssets } from './testing'

const { character, prop, scene } = ASSET_KINDS
const GATEWAY = '/api/desktop/tansy-image'
const STATUS = '/api/desktop/task-status'
const PROP_ORDER = { ...AN_ORDER, propId: 'prop', requestId: 'job' }

type Setup = Awaited<ReturnType<typeof startTestAssets>>

const cloudHasEnded = ({ cloudImages }: Setup, count = 1, ending = 'completed') =>
  waitFor(async () => {
    const tasks = await cloudImages.listRecoverableDesktopImageTasks('p1')
    expect(tasks.filter(({ status }) => status === ending)).toHaveLength(count)
  })

/** The cloud ends the picture only after the studio has gone. */
async function quitWhileDrawing(setup: Setup): Promise<void> {
  const { cloud, invoke, quit } = setup
  const release = cloud.images.hold()
  const request = invoke('generatePropAssetImage', PROP_ORDER)
  await cloud.waitForRequest(STATUS)
  await Promise.all([quit(), request])
  release()
  await cloudHasEnded(setup)
}

test('a repeated request joins the first, and a recovery leaves the task to them', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, channels, store, listOf } = setup
  const isAwaited = () => store.steps.isAwaited({ projectId: 'p1', entityType: 'prop_item', entityId: 'prop' })
  async function listRunning() {
    const answer = await invoke('listRunningImageTasks', undefined)
    return answer.success && answer.result
  }
  const download = cloud.fault({ path: `${GATEWAY}/tasks/`, stall: 'headers' })
  const requests = Promise.all([1, 2].map(() => invoke('generatePropAssetImage', PROP_ORDER)))
  await cloud.waitForRequest(`${GATEWAY}/tasks/`)
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ scanned: 1, skipped: 1 })
  expect(await listRunning()).toMatchObject([{ status: 'started', entityId: 'prop' }])
  expect(isAwaited()).toBe(true)
  download.release()

  const images = [expect.stringMatching(/prop-task-image-[\w-]+\.png$/)]
  expect(await requests).toMatchObject([{ images }, { images }])
  expect([cloud.images.billed, listOf(prop)]).toEqual([1, images])
  expect(channels.events('onCharacterImageTaskEvent')).toMatchObject(
    [1, 2].map(() => ({ status: 'success', propId: 'prop' })),
  )
  expect(await listRunning()).toEqual([])
  expect(isAwaited()).toBe(false)
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ scanned: 1, recovered: 0 })
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ scanned: 0 })
})

test('an order whose answer was lost is charged once when it is made again; after its picture has come, it is a new one', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, listOf } = setup
  const order = (requestId: string) => invoke('generatePropAssetImage', { ...PROP_ORDER, requestId })
  const ends: [recovers: boolean, billed: number, pictures: number][] = [
    [false, 1, 1],
    [true, 3, 3],
  ]
  for (const [recovers, billed, pictures] of ends) {
    cloud.fault({ path: `${GATEWAY}/generate`, close: 'before-answer' })
    expect(await order('first')).toMatchObject({ error: expect.stringContaining('与云端的连接失败或中断') })
    if (recovers) {
      await cloudHasEnded(setup, 2)
      expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ recovered: 1 })
    }
    expect(await order('second')).toMatchObject({ success: true })
    expect([cloud.images.billed, listOf(prop).length]).toEqual([billed, pictures])
  }
})

test.each([
  ['a proxy that gave up waiting', { status: 504, body: '<html><h1>504 Gateway Time-out</h1></html>' }, true],
  ['a proxy that lost the cloud', { status: 502, body: '' }, true],
  ['an answer cut off half-way', { close: 'in-body' }, true],
  ['the cloud itself, which refuses', { status: 503, body: { error: '线路维护中' } }, false],
] as const)('after %s an order is repeated under its own id: %#', async (_, fault, isSameOrder) => {
  const { invoke, cloud } = await startTestAssets()
  cloud.fault({ path: `${GATEWAY}/generate`, ...fault })
  expect(await invoke('generatePropAssetImage', { ...PROP_ORDER, requestId: 'first' })).toMatchObject({
    success: false,
    code: ORDER_STAYS_FREE,
  })
  expect(await invoke('generatePropAssetImage', { ...PROP_ORDER, requestId: 'second' })).toMatchObject({
    success: true,
  })
  const [first, second] = cloud.requestsTo(`${GATEWAY}/generate`).map(({ headers }) => headers['idempotency-key'])
  expect(first === second).toBe(isSameOrder)
})

test('a picture that the cloud began and could not finish is not ordered again by itself', async () => {
  const { invoke, cloud } = await startTestAssets()
  cloud.images.delivery = 'now'
  cloud.images.queueOutcome({ error: '画面不合规' })
  const answer = await invoke('generatePropAssetImage', PROP_ORDER)
  expect(answer).toMatchObject({ success: false, error: expect.stringContaining('画面不合规') })
  expect(answer).not.toHaveProperty('code')
})

test('a retouch whose answer was lost is ordered again without being paid for twice', async () => {
  const { invoke, cloud, listOf } = await startTestAssets()
  const dataUrl = pngDataUrl(await aPicture('red'))
  await invoke('savePropAssetImage', { projectId: 'p1', propId: 'prop', dataUrl })
  const [imagePath = ''] = listOf(prop)
  const order = { ...AN_ORDER, entityType: 'prop_item', entityId: 'prop', imagePath, storeAs: 'picture' } as const
  cloud.fault({ path: `${GATEWAY}/upscale`, close: 'before-answer' })
  expect(await invoke('editGraphAssetImage', { ...order, requestId: 'first' })).toMatchObject({
    code: ORDER_STAYS_FREE,
    error: expect.stringContaining('与云端的连接失败或中断'),
  })
  expect(await invoke('editGraphAssetImage', { ...order, requestId: 'second' })).toMatchObject({ success: true })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([1, 2])
})

test('a picture whose login has run out is still the one that its author asks for after the next', async () => {
  const { invoke, cloud, client, listOf } = await startTestAssets()
  const release = cloud.images.hold()
  const request = invoke('generatePropAssetImage', PROP_ORDER)
  await cloud.waitForRequest(STATUS)
  await cloud.revokeSessions()
  release()
  expect(await request).toMatchObject({ success: false })
  await client.loginDuskmere(AUTHOR)
  expect(await invoke('generatePropAssetImage', PROP_ORDER)).toMatchObject({ success: true })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([1, 1])
})

test('pictures that were drawn and could not be fetched are asked for again, and not drawn anew', async () => {
  const { invoke, cloud, listOf } = await startTestAssets()
  const order = (requestId: string) => invoke('generatePropAssetImage', { ...PROP_ORDER, requestId })
  cloud.images.queueOutcome({ outputs: 4 })
  cloud.fault({ path: `${GATEWAY}/tasks/`, status: 502 })
  expect(await order('first')).toMatchObject({ error: expect.stringContaining('502') })
  expect(await order('second')).toMatchObject({ success: true })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([1, 4])
})

test.each([
  ['a prompt', 'generate', { close: 'in-body', times: 3 }],
  ['references', 'edit', { status: 503 }],
  ['a picture to retouch', 'upscale', { status: 503 }],
] as const)('a picture drawn at once from %s is charged once, although its download fails', async (_, route, fault) => {
  const { invoke, cloud, listOf } = await startTestAssets()
  const dataUrl = pngDataUrl(await aPicture('red'))
  await invoke('saveCharacterAssetImage', { projectId: 'p1', characterId: 'character', dataUrl })
  const [imagePath = ''] = listOf(character)
  const retouch = {
    ...AN_ORDER,
    entityType: 'character',
    entityId: 'character',
    imagePath,
    storeAs: 'picture',
  } as const
  const drawing = { ...AN_ORDER, characterId: 'character', imagePaths: route === 'edit' ? [imagePath] : [] }
  const order = (requestId: string) =>
    route === 'upscale'
      ? invoke('editGraphAssetImage', { ...retouch, requestId })
      : invoke('generateCharacterAssetImage', { ...drawing, requestId })
  cloud.images.delivery = 'address'
  cloud.fault({ path: `${GATEWAY}/pictures`, ...fault })
  expect(await order('first')).toMatchObject({ success: false, code: ORDER_STAYS_FREE })
  expect(await order('second')).toMatchObject({ success: true })
  expect(cloud.requestsTo(`${GATEWAY}/${route}`)).toHaveLength(2)
  expect([cloud.images.billed, listOf(character).length]).toEqual([1, 2])
})

test('a board whose second attempt nobody took on goes on from the first, which is paid for', async () => {
  const { invoke, cloud, listOf } = await startTestAssets()
  const order = { ...AN_ORDER, sceneId: 'scene', requireNineGrid: true }
  cloud.images.queueOutcome({ picture: await aPicture('red') })
  cloud.fault({ path: `${GATEWAY}/generate` })
  cloud.fault({ path: `${GATEWAY}/generate`, status: 503, body: { error: '线路维护中' } })
  expect(await invoke('generateSceneAssetImage', { ...order, requestId: 'first' })).toMatchObject({
    code: ORDER_STAYS_FREE,
  })
  expect(await invoke('generateSceneAssetImage', { ...order, requestId: 'second' })).toMatchObject({ success: true })
  const ids = cloud.requestsTo(`${GATEWAY}/generate`).map(({ headers }) => headers['idempotency-key'])
  expect(ids.slice(2)).toEqual(ids.slice(0, 2))
  expect([cloud.images.billed, listOf(scene).length]).toEqual([2, 1])
})

test('after a restart an order that is still open is asked for, and not made anew', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, client, listOf, quit, start } = setup
  const order = (prompt: string) => invoke('generatePropAssetImage', { ...PROP_ORDER, prompt, requestId: randomUUID() })
  async function cutOff(prompt: string): Promise<() => void> {
    const release = cloud.images.hold()
    const charged = cloud.images.billed + 1
    const request = order(prompt)
    await waitFor(() => expect(cloud.images.billed).toBe(charged))
    await Promise.all([quit(), request])
    start()
    return release
  }

  const release = await cutOff('还在画')
  await cloud.expireAccessTokens()
  // For the look at the order, and for the order itself.
  for (let call = 0; call < 2; call++) cloud.fault({ path: '/api/desktop/auth/refresh', status: 403 })
  expect(await order('还在画')).toMatchObject({ error: expect.stringContaining('刷新砚舟写作登录失败') })
  const again = order('还在画')
  await cloud.waitForRequest(`${GATEWAY}/generate`, 3)
  release()
  expect(await again).toMatchObject({ success: true })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([1, 1])
  await order('还在画')
  expect([cloud.images.billed, listOf(prop).length]).toEqual([2, 2])

  cloud.images.queueOutcome({ error: '画不了' })
  const refuse = await cutOff('没画成')
  refuse()
  await cloudHasEnded(setup, 1, 'failed')
  expect(await order('没画成')).toMatchObject({ success: true })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([4, 3])

  const finish = await cutOff('别人的')
  finish()
  await client.loginDuskmere({ ...AUTHOR, username: '周叔' })
  expect(await order('别人的')).toMatchObject({ success: true })
  await client.loginDuskmere(AUTHOR)
  expect(await order('别人的')).toMatchObject({ success: true })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([6, 5])
})

test('a stopped picture comes to nobody but to whoever orders it again, unpaid', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, listOf, quit, start } = setup
  const order = (requestId: string) => invoke('generatePropAssetImage', { ...PROP_ORDER, requestId })
  const finish = cloud.images.hold()
  const stopped = order('first')
  await waitFor(() => expect(cloud.images.billed).toBe(1))
  await invoke('cancelAiTask', 'first')
  expect(await stopped).toMatchObject({ success: false })
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).not.toHaveProperty('isUnderWay')
  finish()
  await cloudHasEnded(setup)
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ recovered: 0 })
  expect(listOf(prop)).toEqual([])
  for (const id of ['second', 'third']) expect(await order(id)).toMatchObject({ success: true })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([2, 2])

  // Wanted again, it outlives the studio as any other.
  const release = cloud.images.hold()
  const held = order('fourth')
  await waitFor(() => expect(cloud.images.billed).toBe(3))
  await invoke('cancelAiTask', 'fourth')
  await held
  await invoke('recoverWorkspaceImageTasks', undefined)
  const again = order('fifth')
  await cloud.waitForRequest(`${GATEWAY}/generate`, 5)
  await Promise.all([quit(), again])
  start()
  release()
  await cloudHasEnded(setup, 3)
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ recovered: 1 })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([3, 3])
})

test('a stop before the cloud has named its task still bars the picture', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, listOf } = setup
  cloud.fault({ path: `${GATEWAY}/generate`, stall: 'answer' })
  const request = invoke('generatePropAssetImage', PROP_ORDER)
  await cloudHasEnded(setup)
  await invoke('cancelAiTask', 'job')
  expect(await request).toEqual({ success: false, error: '任务已停止' })
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ skipped: 1 })
  expect(listOf(prop)).toEqual([])
})

test('a picture that another machine of the account has ordered stays with that machine', async () => {
  const { invoke, cloudImages, listOf } = await startTestAssets()
  const recoveryContext = {
    clientTaskId: 'elsewhere',
    projectId: 'p1',
    targetType: 'prop_item',
    targetId: 'prop',
  } as const
  await createImageGenerator(cloudImages)(AN_ORDER.settings, AN_ORDER.prompt, AN_ORDER.size, { recoveryContext })
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ scanned: 1, recovered: 0 })
  expect(listOf(prop)).toEqual([])
})

test('a project stays while one of its pictures is redrawn, and what comes for a record that is gone leaves no file', async () => {
  const { invoke, cloud, orders, listOf, dataDirectory } = await startTestAssets()
  const dataUrl = pngDataUrl(await aPicture('red'))
  const saved = await invoke('savePropAssetImage', { projectId: 'p1', propId: 'prop', dataUrl })
  expect(saved).toMatchObject({ success: true })
  const refuse = () => orders.refuseDeletion({ projectId: 'p1' })
  const [imagePath = ''] = listOf(prop)
  const line = cloud.fault({ path: `${GATEWAY}/upscale`, stall: 'answer' })
  const order = { ...AN_ORDER, entityType: 'prop_item', entityId: 'prop', imagePath, storeAs: 'picture' } as const
  const redrawn = invoke('editGraphAssetImage', order)
  await cloud.waitForRequest(`${GATEWAY}/upscale`)
  expect(refuse).toThrow('该项目仍有素材任务运行')
  expect(orders.refuseClosing).toThrow('道具“铜铃”的图片正在生成')
  const afterCrash = createOpenOrders(join(dataDirectory, 'orders.json'))
  expect([afterCrash.takeLost(), afterCrash.takeLost()]).toEqual([['道具“铜铃”的图片'], []])
  line.release()
  expect(await redrawn).toMatchObject({ success: true, result: { stored: { images: listOf(prop) } } })
  expect(listOf(prop)).toHaveLength(2)
  refuse()
  orders.refuseClosing()

  expect(await invoke('savePropAssetImage', { projectId: 'p1', propId: 'gone', dataUrl })).toMatchObject({
    error: '道具已不存在，图片未保存',
  })
  expect(readdirSync(join(dataDirectory, 'assets/projects/p1/props'))).toEqual(['prop'])
})

test('a picture that came after a sign-out waits for its author, whatever another account draws meanwhile', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, client, listOf } = setup
  await quitWhileDrawing(setup)

  await client.logoutDuskmere()
  await client.loginDuskmere({ username: '沈砚', password: 'another word' })
  expect(await invoke('generatePropAssetImage', { ...PROP_ORDER, requestId: 'theirs' })).toMatchObject({
    success: true,
  })
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ scanned: 1, recovered: 0 })

  await client.logoutDuskmere()
  await client.loginDuskmere(AUTHOR)
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ recovered: 1 })
  expect([cloud.images.billed, listOf(prop).length]).toEqual([2, 2])
})

test('a picture that nobody waits for any more stands at its button while it is drawn, and is named once when it fails', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, channels, quit, lostOrders } = setup
  const recover = () => invoke('recoverWorkspaceImageTasks', undefined)
  const release = cloud.images.hold()
  cloud.images.queueOutcome({ error: '画面不合规' })
  const request = invoke('generatePropAssetImage', PROP_ORDER)
  await cloud.waitForRequest(STATUS)
  await Promise.all([quit(), request])
  const before = channels.events('onCharacterImageTaskEvent').length
  expect(await recover()).toMatchObject({ isUnderWay: true })
  release()
  await cloudHasEnded(setup, 1, 'failed')
  for (const _ of [1, 2]) expect(await recover()).not.toHaveProperty('isUnderWay')

  const error = '道具“铜铃”的图片没有生成出来：画面不合规。'
  const events = channels.events('onCharacterImageTaskEvent').slice(before)
  expect(events).toMatchObject([{ status: 'started' }, { status: 'started' }, { status: 'error', error }])
  expect(lostOrders).toEqual([error])
})

test('a set of pictures that fails half-way leaves nothing, and comes whole with the next recovery', async () => {
  const setup = await startTestAssets()
  const { invoke, cloud, listOf, dataDirectory } = setup
  cloud.images.queueOutcome({ outputs: 4 })
  await quitWhileDrawing(setup)

  cloud.fault({ path: `${GATEWAY}/tasks/` })
  cloud.fault({ path: `${GATEWAY}/tasks/`, status: 500 })
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ success: true, failed: 1 })
  expect(readdirSync(join(dataDirectory, 'assets/projects/p1/props/prop'))).toEqual([])
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ recovered: 1, failed: 0 })
  expect(listOf(prop).map((path) => path.slice(-6))).toEqual(['-0.png', '-1.png', '-2.png', '-3.png'])
})

test('a background request answers first and reports by events; what cannot be decoded is never saved', async () => {
  const { invoke, cloud, channels, listOf } = await startTestAssets()
  const statuses = () => channels.events('onCharacterImageTaskEvent').map(({ status, error }) => error ?? status)
  const request = { ...AN_ORDER, characterId: 'character' }
  cloud.images.queueOutcome({ picture: (await aPicture('red')).subarray(0, 300) })
  for (const count of [2, 4]) {
    expect(await invoke('generateCharacterImageBackground', request)).toMatchObject({ success: true, deduped: false })
    await waitFor(() => expect(statuses()).toHaveLength(count))
  }
  expect(statuses()).toEqual(['started', '角色图片生成成功，但返回了空图片或无法解码的图片', 'started', 'success'])
  expect(await invoke('recoverWorkspaceImageTasks', undefined)).toMatchObject({ scanned: 2, skipped: 2, failed: 0 })
  expect(listOf(character)).toHaveLength(1)
})

test.each([
  [{ prompt: ' ' }, '缺少图片模型配置、提示词、项目 ID 或角色 ID'],
  [{ prompt: CHARACTER_ASSET_SHEET_PROMPT }, /非人/],
  [{ referenceOnlyStyle: true }, '人物纯风格参考模式至少需要一张已启用的人物风格参考图'],
  [{ settings: {}, imagePaths: ['a'] }, '当前图片提供商不支持项目参考图'],
  [{ imagePaths: ['assets/projects/p1/characters/other/b.png'] }, '只能引用当前角色图片'],
])('a request is refused before anything is sent: %#', async (fields, message) => {
  const characterImages = ['assets/projects/p1/characters/other/a.png']
  const characters = [{ id: 'dog', name: '大黄', tags: ['动物'], description: '一只黄狗', characterImages }]
  const { invoke, cloud } = await startTestAssets(aPayload({ characters }))
  const request = { ...AN_ORDER, characterId: 'dog', ...fields }
  expect(await invoke('generateCharacterAssetImage', request)).toEqual({
    success: false,
    error: expect.stringMatching(message),
  })
  expect(cloud.requestsTo(GATEWAY)).toEqual([])
})

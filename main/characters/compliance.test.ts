import { aPicture } from '@main/assets/testing'
import { AUTHOR, startSignedIn } from '@main/cloud/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { CharacterAssetValidationProgress } from '@shared/channels/characters'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import { aPayload } from '@shared/testing/builders'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startCharacterChecks } from './channels'
import { validateSeedanceAssetWithRequest } from './seedance-assets'

const [A, B, LOST, SHARED] = ['a', 'b', 'lost', 'shared'].map(
  (name) => `assets/projects/p1/characters/c1/${name}.png`,
) as [string, string, string, string]
const OWNER = { projectId: 'p1', characterId: 'c1' }
const CHECK_PATH = '/api/desktop/seedance/assets'

async function start() {
  const { cloud, client } = await startSignedIn()
  const characters = [{ id: 'c1', name: '林晚', englishName: 'Lin', characterImages: [A, B, SHARED, LOST] }]
  const { store, channels, stored } = await openSeededWorkspace(aPayload({ characters }))
  for (const image of [A, B]) await store.assets.saveBufferToAsset(await aPicture('teal'), image)
  startCharacterChecks({
    channels,
    workspace: store,
    cloudFetch: client.duskmereCloudFetch,
    readSignedUrl: async (image) => (image === SHARED ? { url: 'https://media.invalid/shared' } : undefined),
  })
  return { cloud, client, channels, character: async () => (await stored()).workspaces.p1!.characters[0]! }
}

test('two checks of one character keep each other’s verdicts, and the rest of its profile', async () => {
  const { cloud, channels, character } = await start()
  cloud.queueAssetVerdict({ status: 'FAILED' }, { status: 'ACTIVE' })
  const slow = cloud.fault({ path: CHECK_PATH, stall: 'headers' })
  const first = channels.invoke('validateCharacterAssets', { ...OWNER, imagePaths: [A] })
  await expect.poll(() => cloud.requestsTo(CHECK_PATH)).toHaveLength(1)
  await channels.invoke('validateCharacterAssets', { ...OWNER, imagePaths: [B, 'assets/../workspace.db'] })
  slow.release()

  const verdicts = { [A]: { status: 'active' }, [B]: { status: 'failed', errorMessage: '素材状态为 FAILED' } }
  expect(await first).toMatchObject({ compliance: verdicts })
  expect(await character()).toMatchObject({ englishName: 'Lin', assetCompliance: verdicts })
  expect(cloud.requestsTo(CHECK_PATH)).toHaveLength(2)
  // A check of hundreds of pictures must not send all books to every page after each.
  expect(channels.events('onWorkspaceSync')).toEqual([])
  const told = channels.events('onWorkspacePatch').flatMap(({ changes }) => changes)
  expect(told.at(-1)).toMatchObject({ payload: { assetCompliance: verdicts } })
})

test('a check of all passes over what is accepted, goes on past failures and reports each', async () => {
  const { cloud, channels, character } = await start()
  cloud.queueAssetVerdict({ status: 'ACTIVE' })
  await channels.invoke('validateCharacterAssets', { ...OWNER, imagePaths: [A] })
  const send = vi.spyOn(channels, 'send')
  await channels.invoke('validateAllCharacterAssets', { projectId: 'p1', force: false }, 'asking')

  expect(send.mock.calls.map(([windowId, , progress]) => [windowId, progress])).toMatchObject([
    ['asking', { imagePath: B, completed: 1, total: 4, errorMessage: '本地云没有连接 Seedance，无法校验素材' }],
    ['asking', { imagePath: SHARED, completed: 2, errorMessage: '本地云没有连接 Seedance，无法校验素材' }],
    [
      'asking',
      { imagePath: LOST, completed: 3, errorMessage: expect.stringContaining('仍无法取得 Seedance 可访问 URL：') },
    ],
  ])

  // Nobody has judged any of them: they stay as they were.
  await channels.invoke('validateAllCharacterAssets', { projectId: 'p1', force: true })
  expect((await character()).assetCompliance).toEqual({ [A]: expect.objectContaining({ status: 'active' }) })
})

test('a check of all waits for a line that is down, and hands no picture in twice', async () => {
  const { cloud, channels, character } = await start()
  onTestFinished(() => void vi.useRealTimers())
  const told: unknown[] = []
  vi.spyOn(channels, 'send').mockImplementation((_window, _event, progress) => {
    const { status } = progress as CharacterAssetValidationProgress
    told.push(status)
    if (status === 'waiting') vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
    if (status === 'processing') vi.useRealTimers()
  })
  cloud.queueAssetVerdict({ status: 'PROCESSING' }, { status: 'ACTIVE' })
  const [spared, refused] = [
    { path: CHECK_PATH, chunkDelayMs: 0 },
    { path: CHECK_PATH, status: 503 },
  ]
  cloud.fault(refused)
  cloud.fault(spared)
  cloud.fault(refused)
  const check = channels.invoke('validateAllCharacterAssets', { projectId: 'p1' })
  for (const waits of [1, 2]) {
    await expect.poll(() => told.filter((status) => status === 'waiting')).toHaveLength(waits)
    await vi.advanceTimersByTimeAsync(60_000)
  }
  await check
  const operations = cloud.requestsTo(CHECK_PATH).map(({ body }) => body.operation)
  expect(operations.slice(0, 4)).toEqual(['upload', 'upload', 'detail', 'detail'])
  expect((await character()).assetCompliance[A]).toMatchObject({ status: 'active' })
})

test('a check that one account has begun goes on at the expense of no other, and calls no picture bad', async () => {
  const { cloud, client, channels, character } = await start()
  const slow = cloud.fault({ path: CHECK_PATH, stall: 'headers' })
  const check = channels.invoke('validateAllCharacterAssets', { projectId: 'p1' })
  await expect.poll(() => cloud.requestsTo(CHECK_PATH)).toHaveLength(1)
  await client.loginDuskmere({ ...AUTHOR, username: '许知意' })
  slow.release()

  expect(await check).toMatchObject({ success: false, error: PAYER_CHANGED })
  expect(cloud.requestsTo(CHECK_PATH)).toHaveLength(1)
  expect((await character()).assetCompliance).toEqual({})
})

test.each([
  [3, { status: 'active', assetId: 'x' }],
  [Number.POSITIVE_INFINITY, { status: 'processing', errorMessage: '素材仍在处理中，请稍后刷新详情' }],
])(
  'the provider is asked until it has a verdict (after %d questions) or the time is up',
  async (questions, verdict) => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    let asked = 0
    const request = async () => ({ assetId: 'x', status: asked++ < questions ? 'Processing' : ' active ' })
    const outcome = validateSeedanceAssetWithRequest({ url: 'https://a.invalid/a', name: '图', request })
    await vi.runAllTimersAsync()
    expect(await outcome).toMatchObject(verdict)
  },
)

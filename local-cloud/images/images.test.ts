/*
 * Checks how the local cloud turns orders into pictures, with a client drawing through one cloud
 * while a second, the provider, plays the image model behind it. Answers queued with fault() are
 * given out in order for each path, so they have to be queued before draw() is called. Without an
 * imageUpstream the cloud draws sample pictures itself. The last test hands one data directory
 * from a cloud that ends to the next.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startTestImages } from '@main/images/testing'
import { temporaryDirectory } from '@main/support/testing'
import { asRecord } from '@shared/values'
import { waitFor } from '@tests/waits'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { startLocalCloud } from '../start'

/**
 * The first three bytes are enough to be known as a JPEG, and latin1 keeps each character to one
 * byte.
 */
const JPEG = Buffer.from('\xff\xd8\xff and so on', 'latin1')

test('with an image model the cloud passes orders on, and keeps the key to itself', async () => {
  const provider = await startLocalCloud()
  onTestFinished(provider.stop)
  const { draw } = await startTestImages({
    cloud: { imageUpstream: { url: provider.url, key: 'plum-tree', model: 'brush' } },
  })

  provider.fault({ path: '/v1/images/generations', status: 200, body: { data: [{ url: `${provider.url}/picture` }] } })
  // The address is told before the picture lies there, and the store knows no types.
  provider.fault({ path: '/picture', status: 404 })
  provider.fault({ path: '/picture', status: 200, body: JPEG })
  const { dataUrl } = await draw()
  expect(dataUrl).toBe(`data:image/jpeg;base64,${JPEG.toString('base64')}`)
  // The order, then two tries for the picture, the 404 and the 200. Only the order may carry the
  // key.
  expect(provider.requests).toMatchObject([
    { body: { model: 'brush', prompt: '雾港夜航', size: '64x96' }, headers: { authorization: 'Bearer plum-tree' } },
    { headers: expect.not.objectContaining({ authorization: expect.anything() }) },
    { headers: expect.not.objectContaining({ authorization: expect.anything() }) },
  ])

  // The refusal repeats the key, which must not reach the message. Sending a picture along makes
  // the order an edit.
  provider.fault({ path: '/v1/images/edits', status: 401, body: { error: 'plum-tree 无效' } })
  await expect(draw({ imageDataUrls: [dataUrl] })).rejects.toThrow(
    '图片模型服务不接受密钥。处理办法：请检查 .env 中的 PLOTVANE_MODEL_KEY，改好后重新启动软件（图片模型服务返回 401：[REDACTED] 无效）',
  )
})

test('a model that draws a few sizes only is asked for the one that comes closest', async () => {
  const provider = await startLocalCloud()
  onTestFinished(provider.stop)
  const { draw } = await startTestImages({ cloud: { imageUpstream: { url: provider.url, key: '', model: 'brush' } } })
  const path = '/v1/images/generations'
  // The refusal also repeats the asked size, which must not be chosen again.
  const message = "Invalid value: '2048x1152'. Supported values are: '1024x1024', '1024x1536', '1536x1024', and 'auto'."
  provider.fault({ path, status: 400, body: { error: { message } } })
  provider.fault({ path, status: 200, body: { data: [{ b64_json: JPEG.toString('base64') }] } })
  await draw({}, '2048x1152')
  expect(provider.requests.map(({ body }) => body.size)).toEqual(['2048x1152', '1536x1024'])
})

const BUSY = { status: 429, headers: { 'retry-after': '90' } }

// The last column is isUntaken of the failure, undefined where the second try succeeds. A lack of
// money comes with the same 429 as a busy model, and only its text tells them apart; an answer of
// 200 counts as taken on, even if it speaks of a rate limit.
test.each([
  ['that is busy for long', BUSY, true],
  ['that is busy for a moment', { status: 429, headers: { 'retry-after': '0' } }, undefined],
  ['that wants money', { ...BUSY, body: { error: 'You exceeded your current quota' } }, false],
  ['that refuses', { status: 400, body: { error: 'Rejected by our safety system' } }, false],
  ['that has drawn nothing', { status: 200, body: { error: 'rate limit' } }, false],
] as const)(
  'with an image model %s an order is free only while nobody has taken it on',
  async (_, fault, isUntaken) => {
    const provider = await startLocalCloud()
    onTestFinished(provider.stop)
    const imageUpstream = { url: provider.url, key: '', model: 'brush' }
    const { draw } = await startTestImages({ cloud: { imageUpstream } })
    const path = '/v1/images/generations'
    provider.fault({ path, ...fault })
    provider.fault({ path, status: 200, body: { data: [{ b64_json: JPEG.toString('base64') }] } })
    const failure = await draw().then(
      () => undefined,
      (error) => error,
    )
    expect(failure?.isUntaken).toBe(isUntaken)
  },
)

test.each([
  ['9:16', 864, 1536],
  ['2K', 2048, 1152],
  ['64x96', 64, 96],
])('a sample picture of the size %s has %i × %i pixels', async (size, width, height) => {
  const { draw } = await startTestImages()
  const { dataUrl } = await draw({}, size)
  const bytes = Buffer.from(dataUrl.replace(/^.*,/, ''), 'base64')
  expect(await sharp(bytes).metadata()).toMatchObject({ width, height })
})

test.each([
  ['stop', 'failed'],
  ['finish', 'completed'],
] as const)('after a %s of the cloud the next one calls a task that was under way %s', async (end, status) => {
  const dataDir = temporaryDirectory()
  const { cloud, client } = await startTestImages({ cloud: { dataDir } })
  // Keeps the picture from being painted until release(), so that the task is still under way when
  // the cloud ends.
  const release = cloud.images.hold()
  const accepted = await client.duskmereCloudFetch('/api/desktop/tansy-image/generate', {
    method: 'POST',
    body: JSON.stringify({ prompt: '雨' }),
  })
  const { taskId } = asRecord(await accepted.json())
  const path = `/api/tasks/${taskId}`
  // The next cloud learns of the task from this file, so it has to be written before the old one
  // ends.
  await waitFor(() => expect(readFileSync(join(dataDir, 'state.json'), 'utf8')).toContain(taskId))
  // Not awaited yet: with 'finish' the held task can complete only after release().
  const ended = cloud[end]()
  // The old one is still at it, and has nothing else left.
  const next = await waitFor(() => startLocalCloud({ dataDir }))
  onTestFinished(next.stop)
  release()
  await ended

  await waitFor(async () =>
    expect(await (await client.duskmereCloudFetch(path)).json()).toMatchObject({ task: { status } }),
  )
  const picture = await client.duskmereCloudFetch(`/api/desktop/tansy-image/tasks/${taskId}/result`)
  expect(picture.ok).toBe(status === 'completed')
  // Another account is told that there is no such task, not that it may not see it.
  await client.loginDuskmere({ username: '别人', password: 'other' })
  expect((await client.duskmereCloudFetch(path)).status).toBe(404)
})

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startTestImages } from '@main/images/testing'
import { temporaryDirectory } from '@main/support/testing'
import { asRecord } from '@shared/values'
import { waitFor } from '@tests/waits'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { startLocalCloud } from '../start'

const JPEG = Buffer.from('\xff\xd8\xff and so on', 'latin1')

test('with an image model the cloud passes orders on, and keeps the key to itself', async () => {
  const provider = await startLocalCloud()
  onTestFinished(provider.stop)
  const { draw } = await startTestImages({
    cloud: { imageUpstream: { url: provider.url, key: 'plum', model: 'brush' } },
  })

  provider.fault({ path: '/v1/images/generations', status: 200, body: { data: [{ url: `${provider.url}/picture` }] } })
  // Its store is busy, and knows no types.
  provider.fault({ path: '/picture', status: 503 })
  provider.fault({ path: '/picture', status: 200, body: JPEG })
  const { dataUrl } = await draw()
  expect(dataUrl).toBe(`data:image/jpeg;base64,${JPEG.toString('base64')}`)
  expect(provider.requests).toMatchObject([
    { body: { model: 'brush', prompt: '雾港夜航', size: '64x96' }, headers: { authorization: 'Bearer plum' } },
    { headers: expect.not.objectContaining({ authorization: expect.anything() }) },
    { headers: expect.not.objectContaining({ authorization: expect.anything() }) },
  ])

  provider.fault({ path: '/v1/images/edits', status: 401, body: { error: 'plum 无效' } })
  await expect(draw({ imageDataUrls: [dataUrl] })).rejects.toThrow('图片模型服务调用失败：HTTP 401 [REDACTED] 无效')
})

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
  const release = cloud.images.hold()
  const accepted = await client.duskmereCloudFetch('/api/desktop/tansy-image/generate', {
    method: 'POST',
    body: JSON.stringify({ prompt: '雨' }),
  })
  const { taskId } = asRecord(await accepted.json())
  const path = `/api/tasks/${taskId}`
  await waitFor(() => expect(readFileSync(join(dataDir, 'state.json'), 'utf8')).toContain(taskId))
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
  await client.loginDuskmere({ username: '别人', password: 'other' })
  expect((await client.duskmereCloudFetch(path)).status).toBe(404)
})

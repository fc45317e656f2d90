import type { CloudRequestInit } from '@main/cloud/transport/request'
import { parseJson } from '@shared/values'
import { expect, test } from 'vitest'
import { submitMediaKitDirectUpload } from './media-kit'

const SESSION = { success: true, sessionId: 's-1', method: 'PUT', uploadUrl: 'https://a.myqcloud.com/in?sign=1' }

/** The cloud opens this session; its storage answers the upload like this. */
function startKit(session: unknown, stored: () => Response = () => new Response()) {
  const requests: string[] = []
  const uploads: CloudRequestInit[] = []
  const submit = (size = 3) =>
    submitMediaKitDirectUpload({
      ...{ projectId: 'p-1', clientRequestId: 'c-1', model: 'vs', operation: 'video-upscale' },
      media: { bytes: Buffer.alloc(size), mimeType: 'Video/MP4; codecs=x' },
      storageSuffix: '.myqcloud.com',
      async cloudFetch(path, { method, body } = {}) {
        requests.push(`${method} ${path.split('/media-kit/')[1]}`)
        expect(parseJson(body)).toMatchObject({ projectId: 'p-1', clientRequestId: 'c-1', operation: 'video-upscale' })
        return Response.json(method === 'POST' && path.endsWith('input-upload') ? session : { task: { id: 't-1' } })
      },
      async uploadFetch(_address, init) {
        uploads.push(init)
        return stored()
      },
      onOrder: () => void requests.push('order'),
    })
  return { submit, requests, uploads }
}

test('a video goes straight to the storage, and then its task begins', async () => {
  const { submit, requests, uploads } = startKit(SESSION)
  expect(await (await submit(100_000_000)).json()).toEqual({ task: { id: 't-1' } })
  expect(requests).toEqual(['POST input-upload', 'order', 'POST tasks'])
  expect(uploads).toMatchObject([{ method: 'PUT', redirect: 'error', headers: { 'content-type': 'video/mp4' } }])
})

test('a task that the cloud has already begun is answered without an upload', async () => {
  const { submit, requests } = startKit({ task: { id: 't-0' } })
  expect(await (await submit()).json()).toEqual({ task: { id: 't-0' } })
  expect(requests).toEqual(['POST input-upload'])
})

test.each([
  ['http://a.myqcloud.com/in'],
  ['https://a.myqcloud.com:8443/in'],
  ['https://lin@a.myqcloud.com/in'],
  ['https://a.myqcloud.com.example/in'],
])('nothing is uploaded to %s', async (uploadUrl) => {
  const { submit, uploads } = startKit({ ...SESSION, uploadUrl })
  await expect(submit()).rejects.toThrow('COS 上传地址未获允许')
  expect(uploads).toEqual([])
})

test.each([
  ['COS 视频直传失败（HTTP 403），请重试', () => new Response('', { status: 403 })],
  [
    'COS 视频直传中断，请检查网络后重试',
    () => {
      throw new TypeError('unexpected redirect')
    },
  ],
])('a failed upload gives its session back: %s', async (message, stored) => {
  const { submit, requests } = startKit(SESSION, stored)
  await expect(submit()).rejects.toThrow(message)
  expect(requests).toEqual(['POST input-upload', 'DELETE input-upload'])
})

test('too large a video and a broken session are told before anything is sent', async () => {
  const { submit, requests } = startKit({ ...SESSION, method: 'POST' })
  await expect(submit(100_000_001)).rejects.toThrow('火山视频处理支持 100 MB 以内的视频')
  expect(requests).toEqual([])
  await expect(submit()).rejects.toThrow('COS 上传凭证无效，请稍后重试')
})

import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { afterAll, expect, it, vi } from 'vitest'
import { readJimengMediaSource } from './material'
import { serveJimeng } from './testing'
import { uploadFile, uploadMediaFile } from './upload'

const service = await serveJimeng()
const MIB = 1024 * 1024

/** A canvas that shows its media to whoever has the token. */
const canvas = createServer(({ url, headers }, response) => {
  if (headers['x-vq-canvas-token'] !== 'plum') response.writeHead(403).end()
  else if (url === '/moved') response.writeHead(302, { location: '/face.png' }).end()
  else response.end('face')
})
await new Promise<void>((resolve) => canvas.listen(0, '127.0.0.1', resolve))
afterAll(() => void canvas.close())
const canvasUrl = (path: string) => `http://127.0.0.1:${(canvas.address() as AddressInfo).port}${path}`

function fileOf(size: number): string {
  const path = join(temporaryDirectory(), 'voice.mp3')
  writeFileSync(path, Buffer.alloc(size, 7))
  return path
}

it('stores a picture from data, from the canvas and from a file', async () => {
  service.hangsUpOnReuse = true
  const sources = [`data:image/png;base64,${Buffer.from('data').toString('base64')}`, canvasUrl('/face.png'), fileOf(3)]
  const stored: (string | undefined)[] = []
  for (const source of sources) {
    const { uri, image_uri } = await uploadFile(service.sessionId, source, 'plum')
    expect(image_uri).toBe(uri)
    stored.push(service.uploadOf(uri)?.bytes.toString())
  }
  expect(stored).toEqual(['data', 'face', '\x07\x07\x07'])
})

it('stores a sound among the videos, also when the clock is off', async () => {
  service.clockOffsetMs = 3_600_000
  const { vid, ...rest } = await uploadMediaFile(service.sessionId, fileOf(15 * MIB - 1), 'audio')
  expect(rest).toEqual({ width: 320, height: 180, duration: 1235, fps: 24 })
  expect(service.uploadOf(vid)).toMatchObject({ service: 'vod', bytes: { length: 15 * MIB - 1 } })
})

it.each([
  ['http://10.0.0.1/face.png', 'MEDIA_URL_NOT_ALLOWED', '远程素材必须使用 HTTPS'],
  [canvasUrl('/moved'), 'MEDIA_DOWNLOAD_FAILED', '素材下载失败: HTTP 302'],
  ['/nowhere/face.png', 'FILE_NOT_FOUND', '文件不存在: /nowhere/face.png'],
])('refuses the picture %s', async (source, code, message) => {
  await expect(uploadFile(service.sessionId, source, 'plum')).rejects.toMatchObject({ code, message })
})

it.each([
  [0, 'MEDIA_EMPTY', '参考素材为空'],
  [15 * MIB, 'MEDIA_TOO_LARGE', '音频素材体积超限'],
])('refuses a sound of %d bytes', async (size, code, message) => {
  await expect(uploadMediaFile(service.sessionId, fileOf(size), 'audio')).rejects.toMatchObject({ code, message })
  expect(service.requests).toEqual([])
})

it('passes on what an upload service complains of', async () => {
  const file = fileOf(1)
  service.uploadFault = { ResponseMetadata: { Error: { CodeN: 100, Message: '空间已满' } } }
  await expect(uploadFile(service.sessionId, file)).rejects.toThrow(/^空间已满$/)
  await expect(uploadMediaFile(service.sessionId, file, 'video')).rejects.toThrow(
    '申请 VOD 上传地址失败: 100 - 空间已满',
  )
})

it.each(['http://127.0.0.1/', 'https://localhost/', 'http://example.com/'])(
  'lets no remote host lead it to %s',
  async (location) => {
    const fetchSpy = vi.spyOn(globalThis, 'fetch')
    fetchSpy.mockResolvedValueOnce(new Response(null, { status: 302, headers: { location: 'https://b.example/2' } }))
    fetchSpy.mockResolvedValueOnce(new Response(null, { status: 302, headers: { location } }))
    const limit = { maxBytes: 1, tooLargeError: () => expect.fail() }
    const reading = readJimengMediaSource('https://a.example/1', limit, 'plum')
    await expect(reading).rejects.toThrow('素材重定向到了不安全地址')
    expect(JSON.stringify(fetchSpy.mock.calls)).not.toContain('plum')
    expect(fetchSpy).toHaveBeenCalledTimes(2)
    fetchSpy.mockRestore()
  },
)

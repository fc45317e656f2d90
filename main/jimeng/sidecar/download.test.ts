import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { afterEach, expect, it, vi } from 'vitest'
import { downloadJimengVideoOutput, downloadOutput } from './download'

vi.mock(import('node:fs/promises'), async (importOriginal) => {
  const original = await importOriginal()
  const mkdir = vi.fn(original.mkdir) as typeof original.mkdir
  return { ...original, mkdir, writeFile: vi.fn(original.writeFile) }
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const URL = 'https://results.example/1'
const VIDEO = Buffer.concat([Buffer.from('....ftypisom'), Buffer.alloc(600)])
const answer = (body: Buffer | string | null, headers: Record<string, string> = {}, status = 200) =>
  new Response(body, { status, headers })

/** Receives a video from a service that gives these answers in turn. */
function receive(answers: (Response | Error)[], signal?: AbortSignal) {
  const outputDir = join(temporaryDirectory(), 'videos')
  // The studio was closed while it received the video.
  mkdirSync(outputDir)
  writeFileSync(join(outputDir, 'result.1.part.mp4'), 'half')
  const fetch = vi.fn(async () => {
    const next = answers.shift()
    if (next instanceof Response) return next
    throw next
  })
  const validateStream = vi.fn(async () => {})
  const received = downloadJimengVideoOutput(URL, outputDir, { fetch, validateStream, retryDelayMs: 1, signal })
  return { outputDir, fetch, validateStream, received }
}

it('keeps the video that arrives whole at the third attempt', async () => {
  const { received, outputDir, validateStream } = receive([
    new Error('reset'),
    answer(VIDEO, { 'content-length': '9999' }),
    answer(VIDEO, { 'content-length': '3', 'content-encoding': 'gzip', 'content-type': 'video/mp4' }),
  ])
  expect(await received).toBe(join(outputDir, 'result.mp4'))
  expect(readFileSync(await received)).toEqual(VIDEO)
  expect(readdirSync(outputDir)).toEqual(['result.mp4'])
  expect(validateStream).toHaveBeenCalledWith(expect.stringMatching(/\.part\.mp4$/))
})

it('fetches the video once the disk has room for its folder and its content', async () => {
  const full = new Error('ENOSPC: no space left on device')
  vi.mocked(mkdir).mockRejectedValueOnce(full)
  vi.mocked(writeFile).mockRejectedValueOnce(full)
  const { received, fetch } = receive([answer(VIDEO), answer(VIDEO)])
  expect(readFileSync(await received)).toEqual(VIDEO)
  expect(fetch).toHaveBeenCalledTimes(2)
})

it('gives a slow connection as long as it gets on', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let chunks = 0
  const fetch = async (_address: unknown, { signal }: RequestInit = {}) => {
    const body = new ReadableStream({
      pull(stream) {
        vi.advanceTimersByTime(50_000)
        if (signal?.aborted) return stream.error(signal.reason)
        stream.enqueue(chunks++ ? Buffer.alloc(10) : VIDEO)
        if (chunks === 10) stream.close()
      },
    })
    return new Response(body)
  }
  const outputDir = join(temporaryDirectory(), 'videos')
  await downloadJimengVideoOutput(URL, outputDir, { fetch, validateStream: async () => {} })
  expect(chunks).toBe(10)
})

it.each([
  ['expired', () => answer(null, {}, 403), 3, '视频下载失败: HTTP 403', true],
  ['refused', () => answer(null, {}, 400), 1, '视频下载失败: HTTP 400', false],
  ['too large', () => answer('x', { 'content-length': '629145600' }), 1, '输出视频超过 500MB', false],
  [
    'an error page',
    () => answer('<html>', { 'content-type': 'text/html' }),
    1,
    '即梦返回的文件类型不是视频 (text/html)',
    undefined,
  ],
  ['a sound', () => answer(Buffer.from(`ID3${'x'.repeat(99)}`)), 1, '即梦返回了音频文件而不是视频', undefined],
])('leaves no file when the video is %s', async (_what, next, attempts, message, retryable) => {
  const { received, outputDir, fetch } = receive([next(), next(), next()])
  await expect(received).rejects.toThrow(message)
  expect(await received.catch(({ retryable }) => retryable)).toBe(retryable)
  expect(fetch).toHaveBeenCalledTimes(attempts)
  expect(readdirSync(outputDir)).toEqual([])
})

it('stops with the reason of its caller', async () => {
  const controller = new AbortController()
  const body = new ReadableStream({
    pull(stream) {
      stream.enqueue(VIDEO)
      controller.abort(new Error('cancelled'))
      stream.error(controller.signal.reason)
    },
  })
  const { received, outputDir } = receive([new Response(body)], controller.signal)
  await expect(received).rejects.toThrow('cancelled')
  expect(readdirSync(outputDir)).toEqual([])
})

it.each([
  ['a picture', answer('png', { 'content-type': 'image/png' }), undefined],
  ['an error', answer(null, {}, 404), '下载失败: HTTP 404'],
  ['an error page', answer('<html>', { 'content-type': 'text/html' }), '下载失败：返回的不是图片'],
  ['too much', answer('x', { 'content-length': '629145600' }), '输出文件超过 500MB'],
])('stores %s only if it is a picture', async (_what, response, message) => {
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(response)
  const folder = temporaryDirectory()
  const outcome = await downloadOutput(URL, folder, 'a.png').catch((error: Error) => error.message)
  expect(outcome).toBe(message ?? join(folder, 'a.png'))
  expect(existsSync(join(folder, 'a.png'))).toBe(!message)
})

import { afterEach, expect, it, vi } from 'vitest'
import type { JimengTaskEvent, SubmitImageRequest, SubmitVideoRequest } from '../protocol'
import { JimengVideoDownloadError } from './download'
import { JimengError } from './error'
import { createTaskRunners, type RunnerServices } from './runners'
import { createSidecarTasks } from './tasks'

afterEach(() => void vi.useRealTimers())

function sidecar(services: Partial<RunnerServices> = {}) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const events: Omit<JimengTaskEvent, 'type' | 'submitId'>[] = []
  const keys = new Map<string, string>()
  const cancelUpstream = vi.fn()
  const send = ({ type, submitId, ...event }: JimengTaskEvent) => void events.push(event)
  const runners = createTaskRunners({
    generateImages: async () => ({ historyId: 'h', urls: [] }),
    generateVideo: async (_model, _prompt, _options, _sessionId, callbacks) => {
      callbacks?.onHistoryId?.('h1')
      return { historyId: 'h1', url: 'https://video/1' }
    },
    pollVideo: async () => 'https://video/2',
    downloadImage: async (_url, folder, name) => `${folder}/${name}`,
    downloadVideo: async (_url, folder) => `${folder}/result.mp4`,
    cancelUpstream,
    send,
    log: () => {},
    safeText: (text) => text,
    ...services,
  })
  const registerIdempotency = (key: string, submitId: string) => {
    const earlier = keys.get(key)
    if (!earlier) keys.set(key, submitId)
    return earlier
  }
  return {
    events,
    cancelUpstream,
    tasks: createSidecarTasks({ ...runners, registerIdempotency, cancelUpstream, send }),
  }
}

const common = { sessionId: 's', model: 'm', prompt: 'p', outputDir: '/out' }
const image: SubmitImageRequest = { type: 'submit-image', submitId: 'i', idempotencyKey: 'i', ...common }
const deadlineAt = new Date(Date.now() + 3_600_000).toISOString()
const video: SubmitVideoRequest = { type: 'submit-video', submitId: 'v', idempotencyKey: 'v', deadlineAt, ...common }
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

it.each([
  [[], { status: 'failed', error: '图像生成失败' }],
  [
    ['https://x/a.webp?w=1', 'https://x/lost', 'https://x/c.jpg'],
    {
      status: 'succeeded',
      outputs: [
        { url: 'https://x/a.webp?w=1', localPath: '/out/images/result_0.webp', mimeType: 'image/webp' },
        { url: 'https://x/c.jpg', localPath: '/out/images/result_2.jpg', mimeType: 'image/jpeg' },
      ],
    },
  ],
  [['https://x/lost'], { status: 'succeeded', outputs: [{ url: 'https://x/lost', mimeType: 'image/png' }] }],
])('reports the images %j', async (urls, outcome) => {
  let isInterrupted = true
  const { events, tasks } = sidecar({
    generateImages: async () => ({ historyId: 'h', urls }),
    downloadImage: async (url, folder, name) => {
      if (url.endsWith('lost') || isInterrupted) {
        isInterrupted = false
        throw new Error('gone')
      }
      return `${folder}/${name}`
    },
  })
  tasks.take(image)
  expect(tasks.take(image)).toEqual({})
  expect(() => tasks.take({ ...image, submitId: 'other' })).toThrow('该请求已提交过')
  await settle(60_000)
  expect(events).toEqual([{ status: 'generating' }, outcome])
})

it('fetches a finished video again from a fresh address', async () => {
  const downloadVideo = vi.fn(async (url: string) => {
    if (url === 'https://video/1') throw new JimengVideoDownloadError('HTTP 403', true)
    return '/out/videos/result.mp4'
  })
  const { events, tasks } = sidecar({ downloadVideo })
  tasks.take(video)
  await settle(30_000)
  expect(events.map(({ status }) => status)).toEqual([
    'generating',
    'generating',
    'downloading',
    'downloading',
    'downloading',
    'succeeded',
  ])
  expect(events.at(-1)?.outputs).toMatchObject([{ url: 'https://video/2', localPath: '/out/videos/result.mp4' }])
})

it('goes on with a finished video whose reception the computer has slept through, past the deadline', async () => {
  const downloadVideo = vi.fn().mockRejectedValueOnce(new JimengVideoDownloadError('fetch failed', true))
  downloadVideo.mockResolvedValue('/out/videos/result.mp4')
  const { events, tasks } = sidecar({ downloadVideo })
  const late = { ...common, submitId: 'v', deadlineAt: new Date(Date.now() - 1000).toISOString() }
  tasks.take({ ...video, ...late })
  await settle()
  const error = expect.stringContaining('会自动继续领取')
  expect(events.at(-1)).toEqual({ status: 'generating', upstreamHistoryId: 'h1', error, isOutOfReach: true })
  tasks.take({ type: 'resume-video', upstreamHistoryId: 'h1', ...late })
  await settle()
  expect(events.at(-1)).toMatchObject({ status: 'succeeded' })
})

it.each([
  [new TypeError('fetch failed'), '下载暂时中断'],
  [Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' }), '请检查可用空间'],
])('keeps fetching a paid picture through %s, and tells why it takes longer', async (fault, reason) => {
  let isOver = false
  const { events, tasks } = sidecar({
    generateImages: async () => ({ historyId: 'h', urls: ['https://x/a.png'] }),
    downloadImage: async (_url, folder, name) => (isOver ? `${folder}/${name}` : Promise.reject(fault)),
  })
  tasks.take(image)
  await settle(600_000)
  expect(events.at(-1)).toEqual({ status: 'downloading', error: expect.stringContaining(reason) })
  isOver = true
  await settle(60_000)
  expect(events.at(-1)).toMatchObject({ status: 'succeeded', outputs: [{ localPath: '/out/images/result_0.png' }] })
})

it('hands a video back that the SessionID finds nothing of, and takes it up again', async () => {
  const outOfReach = new JimengError('VIDEO_OUT_OF_REACH', '查不到这个视频')
  const pollVideo = vi.fn().mockRejectedValueOnce(outOfReach).mockResolvedValue('https://video/2')
  const { events, tasks } = sidecar({ pollVideo })
  const resume = { type: 'resume-video', submitId: 'v', upstreamHistoryId: 'h1', deadlineAt, ...common } as const
  tasks.take(resume)
  await settle()
  const handedBack = { status: 'generating', upstreamHistoryId: 'h1', error: '查不到这个视频', isOutOfReach: true }
  expect(events.at(-1)).toEqual(handedBack)
  tasks.take(resume)
  await settle()
  expect(events.at(-1)).toMatchObject({ status: 'succeeded' })
})

it('tells of a video that was called back before the service got it', async () => {
  const cancelled = new JimengError('VIDEO_GENERATION_CANCELLED', '视频生成已取消')
  const { events, tasks } = sidecar({ generateVideo: () => Promise.reject(cancelled) })
  tasks.take(video)
  tasks.cancel('v')
  await settle()
  expect(events.at(-1)).toEqual({ status: 'cancelled', isRecalled: true })
})

it('cancels a video at the service, also when its record comes later', async () => {
  let comeBack = () => {}
  const { events, tasks, cancelUpstream } = sidecar({
    generateVideo: (_model, _prompt, _options, _sessionId, callbacks) =>
      new Promise((_resolve, reject) => {
        comeBack = () => {
          callbacks?.onHistoryId?.('h1')
          reject(new Error('视频生成已取消'))
        }
      }),
  })
  tasks.take(video)
  tasks.cancel('v')
  comeBack()
  await settle()
  expect(events).toMatchObject([
    { status: 'generating' },
    { status: 'cancelled' },
    { status: 'cancelled', upstreamHistoryId: 'h1' },
  ])
  expect(cancelUpstream).toHaveBeenLastCalledWith(expect.objectContaining({ upstreamHistoryId: 'h1' }))
})

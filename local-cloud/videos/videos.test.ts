import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { createVideoAnalysisClient } from '@main/video-analysis/client'
import { statPickedVideoFile } from '@main/video-analysis/picked-file'
import { asRecord, asText, recordList } from '@shared/values'
import { waitFor } from '@tests/waits'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type LocalCloudOptions, startLocalCloud } from '../start'
import { startModelServer } from '../writing/testing'
import { writeTestVideo } from './testing'

// 28 pictures are taken by as many runs of ffmpeg.
const PATIENCE = 150_000

async function start(options: LocalCloudOptions = {}) {
  const dataDir = temporaryDirectory()
  const { cloud, client } = await startSignedIn({ dataDir, ...options })
  const videos = createVideoAnalysisClient(client)
  const { archive } = await videos.createVideoAnalysisArchive({ name: '雾港' })
  const archiveId = archive?.archiveId
  const files = temporaryDirectory()

  async function submit(...names: string[]) {
    const picked = await Promise.all(names.map((name) => statPickedVideoFile(join(files, name))))
    const receipts = await videos.createAndUploadVideoAnalysisFiles({ archiveId, files: picked })
    return (await videos.submitVideoAnalysisJobs({ archiveId, prompt: '写出转折', files: receipts })).jobs
  }
  async function reaches(status: string, ...jobs: { jobId: string }[]) {
    const states = () => Promise.all(jobs.map(async ({ jobId }) => (await videos.getVideoAnalysisJob(jobId)).status))
    await expect.poll(states, { timeout: PATIENCE }).toEqual(jobs.map(() => status))
    return Promise.all(jobs.map(({ jobId }) => videos.getVideoAnalysisJob(jobId)))
  }
  const storedVideos = () => readdirSync(join(dataDir, 'videos'))
  return { cloud, client, videos, archiveId, dataDir, files, submit, reaches, storedVideos }
}

test(
  'a model is shown evenly spread pictures of a video, also of one that does not know its length',
  async () => {
    const { url, bodies } = await startModelServer(() => ({ deltas: ['林晚过江。'] }))
    const { files, submit, reaches, storedVideos } = await start({ videoUpstream: { url, model: 'eye' } })
    writeTestVideo(join(files, 'a.mp4'), 30)
    writeTestVideo(join(files, 'b.webm'), 4, { inOneGo: true })
    const [job] = await reaches('succeeded', ...(await submit('a.mp4', 'b.webm')))
    expect(job?.resultText).toBe('林晚过江。\n\n（以上由 eye 依据 24 张画面和其中的字幕写成，没有听声音。）')
    expect(storedVideos()).toEqual([])

    const shown = bodies.map(async ({ messages }) => {
      const parts = recordList(recordList(messages)[0]?.content)
      expect(parts[0]?.text).toMatch(/ \d+ 张画面.*写出转折$/s)
      const pictures = parts.flatMap(({ image_url: image }) => asText(asRecord(image).url).split(',')[1] ?? [])
      const shadeOf = async (jpeg: string) => (await sharp(Buffer.from(jpeg, 'base64')).stats()).channels[0]!.mean
      return Promise.all(pictures.map(shadeOf))
    })
    for (const shades of await Promise.all(shown)) {
      const whole = 232 / shades.length
      const steps = shades.slice(1).map((shade, index) => (shade - shades[index]!) / whole)
      expect([Math.min(...steps), Math.max(...steps)].map((step) => Math.abs(step - 1) < 0.3)).toEqual([true, true])
    }
    expect((await Promise.all(shown)).map(({ length }) => length).sort()).toEqual([24, 4])
  },
  PATIENCE,
)

test('what a model has told before its line broke is kept', async () => {
  const { url } = await startModelServer(() => ({ deltas: ['林晚过江。'.repeat(50)], tail: '' }))
  const { files, submit, reaches } = await start({ videoUpstream: { url, model: 'eye' } })
  writeTestVideo(join(files, 'a.mp4'), 1)
  const [job] = await reaches('succeeded', ...(await submit('a.mp4')))
  expect(job?.resultText).toMatch(/^(?:林晚过江。){50}\n\n（与模型服务的连接中断，没有写完。/)
})

test('a file that is no video, or a missing ffmpeg, fails the job with the reason', async () => {
  const { url } = await startModelServer(() => ({ deltas: ['不会问到'] }))
  const { files, submit, reaches } = await start({ videoUpstream: { url, model: 'eye' } })
  writeFileSync(join(files, 'a.mp4'), '只是文字')
  writeFileSync(join(files, 'b.mp4'), '#EXTM3U\n#EXTINF:9,\nsecret.ts\n')
  for (const { error } of await reaches('failed', ...(await submit('a.mp4', 'b.mp4'))))
    expect(error).toMatch(/^ffmpeg 读不出这个视频，文件可能已损坏或不是视频（/)
  vi.stubEnv('PATH', files)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect((await reaches('failed', ...(await submit('a.mp4'))))[0]?.error).toBe('未找到 ffmpeg，请先安装后重试')
})

test('jobs go on after a stop of the cloud, and their videos go with them', async () => {
  const { cloud, client, videos, archiveId, dataDir, files, submit, reaches, storedVideos } = await start()
  for (const name of ['第1集.mp4', '第2集.mp4', '第3集.mp4']) writeFileSync(join(files, name), name)
  cloud.videos.hold('running')
  const [first, second, third] = await submit('第1集.mp4', '第2集.mp4', '第3集.mp4')
  await reaches('running', first!, second!)
  expect(await videos.cancelVideoAnalysisJob(second?.jobId)).toMatchObject({ status: 'canceled' })
  await reaches('running', third!)
  expect(await videos.listVideoAnalysisArchives()).toMatchObject({
    archives: [{ name: '雾港', taskCount: 3, completedCount: 0, runningCount: 2 }],
  })
  const leaveBehind = async (name: string) => {
    const picked = await statPickedVideoFile(join(files, name))
    return videos.createAndUploadVideoAnalysisFiles({ archiveId, files: [picked] })
  }
  const [left] = await leaveBehind('第2集.mp4')
  // Another tab sends this one.
  await leaveBehind('第3集.mp4')
  expect(storedVideos()).toHaveLength(4)
  const refused = videos.submitVideoAnalysisJobs({ archiveId, prompt: '问', files: [left, { uploadId: 'lost' }] })
  await expect(refused).rejects.toThrow('视频没有上传完成')
  expect(storedVideos()).toHaveLength(3)
  await cloud.stop()

  const restarted = await startLocalCloud({ dataDir })
  onTestFinished(restarted.stop)
  const [job] = await reaches('succeeded', first!, third!)
  expect(job?.resultText).toContain('【示例】')
  expect(storedVideos()).toEqual([])
  const list = async (filter: object) =>
    (await videos.listVideoAnalysisJobs({ archiveId, ...filter })).jobs.map(({ jobId }) => jobId)
  expect(await list({ status: 'succeeded' })).toEqual([first?.jobId, third?.jobId])
  expect(await list({ limit: 1, cursor: first?.jobId })).toEqual([second?.jobId])

  await client.loginDuskmere({ username: '别人', password: 'other' })
  await expect(videos.deleteVideoAnalysisArchive({ archiveId })).rejects.toThrow(
    '删除视频分析档案失败：视频分析档案不存在',
  )
  await expect(videos.getVideoAnalysisJob(first?.jobId)).rejects.toThrow('读取视频分析详情失败')
})

test('an analysis that is under way when the cloud ends is not asked for again', async () => {
  const { cloud, dataDir, files, submit, reaches } = await start()
  writeFileSync(join(files, '第1集.mp4'), '片')
  const release = cloud.videos.hold('running')
  cloud.videos.queueOutcome({ resultText: '林晚过江。' })
  const [job] = await submit('第1集.mp4')
  await reaches('running', job!)
  const ended = cloud.finish()
  const next = await waitFor(() => startLocalCloud({ dataDir }))
  onTestFinished(next.stop)
  release()
  await ended
  expect((await reaches('succeeded', job!))[0]?.resultText).toBe('林晚过江。')
})

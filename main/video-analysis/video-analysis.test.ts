import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { sha256Hex } from '@shared/text/sha256'
import { MAX_DESKTOP_VIDEO_SIZE_BYTES } from '@shared/video-analysis/file-limits'
import { describe, expect, it } from 'vitest'
import { createVideoAnalysisClient } from './client'
import { statPickedVideoFile } from './picked-file'
import { type UploadLimits, uploadFileToCloudDirect } from './upload'

const UPLOAD = '/api/desktop/video-analysis/direct-upload'
const JOBS = '/api/desktop/video-analysis/jobs'

describe('a picked file', () => {
  it.each([
    ['a.MP4', MAX_DESKTOP_VIDEO_SIZE_BYTES, 'video/mp4'],
    ['a.mpeg', 1, 'application/octet-stream'],
    ['a.mov', MAX_DESKTOP_VIDEO_SIZE_BYTES + 1, 'a.mov 超过 qwen3.6-plus URL 视频输入上限 2GB。'],
    ['a.mkv', 0, 'a.mkv 是空文件。'],
    ['folder', undefined, 'folder 不是有效的视频文件。'],
  ])('%s of %s bytes: %s', async (name, size, outcome) => {
    const path = join(temporaryDirectory(), name)
    if (size === undefined) mkdirSync(path)
    else {
      writeFileSync(path, '')
      truncateSync(path, size)
    }
    expect(
      await statPickedVideoFile(path).then(
        ({ mimeType }) => mimeType,
        ({ message }) => message,
      ),
    ).toBe(outcome)
  })
})

async function start(limits?: UploadLimits) {
  const { cloud, client } = await startSignedIn()
  const folder = temporaryDirectory()
  const names = ['第 1 集.mp4', '第2集.mp4', '第3集.mp4']
  for (const name of names) writeFileSync(join(folder, name), name)
  const files = await Promise.all(names.map((name) => statPickedVideoFile(join(folder, name))))
  const videos = createVideoAnalysisClient(client, limits)
  return { cloud, client, files, videos, upload: videos.createAndUploadVideoAnalysisFiles }
}

describe('an upload', () => {
  it('carries the account and the exact size, and names only the places that are given', async () => {
    const { cloud, files, upload } = await start()
    const [file] = files
    const [receipt] = await upload({ archiveId: '  ', projectId: ' p1 ', files: [file] })
    expect(receipt).toEqual({
      ...file,
      uploadId: expect.stringMatching(/^video-/),
      objectKey: expect.stringContaining('video-'),
      fileHash: sha256Hex(`${file?.filePath}:${file?.size}`),
    })
    const [{ query, headers } = {}] = cloud.requestsTo(UPLOAD)
    expect(String(query)).toBe(
      `projectId=p1&fileName=%E7%AC%AC+1+%E9%9B%86.mp4&size=${file?.size}&mimeType=video%2Fmp4`,
    )
    expect(headers).toMatchObject({ 'content-type': 'video/mp4', 'content-length': String(file?.size) })
    expect(headers).toHaveProperty('authorization')
    expect(headers).not.toHaveProperty('transfer-encoding')
  })

  it('of several videos ends with the first that fails', async () => {
    const { cloud, files, upload } = await start()
    cloud.fault({ path: UPLOAD })
    cloud.fault({ path: UPLOAD, status: 413, body: ' 太大了 ' })
    await expect(upload({ files })).rejects.toThrow(/^第2集.mp4 上传到云端对象存储失败：HTTP 413 太大了$/)
    expect(cloud.requestsTo(UPLOAD)).toHaveLength(2)
    expect(await upload({ files })).toMatchObject(files)
    // The first had arrived.
    expect(cloud.requestsTo(UPLOAD)).toHaveLength(4)
    await expect(upload({ files: [] })).rejects.toThrow('请先选择要上传的视频文件。')
  })

  it.each([
    [{ status: 200, body: { upload: { objectKey: ' ' } } }, '上传到云端失败：缺少对象存储 Key'],
    [{ status: 200, body: '<html>' }, '上传到云端失败：云端的回答无法识别'],
    [{ close: 'at-once' }, '上传到云端对象存储失败：socket hang up'],
  ] as const)('that is answered with %j fails', async (fault, message) => {
    const { cloud, files, upload } = await start()
    cloud.fault({ path: UPLOAD, ...fault })
    await expect(upload({ files })).rejects.toThrow(`第 1 集.mp4 ${message}`)
  })

  it.each([
    [{ idleMs: 50 }, '上传连接连续 5 分钟无网络活动，已中止，请检查网络后重试。'],
    [{ totalMs: 50 }, '上传超时，请检查网络后重试。'],
  ])('that hangs is given up by %j', async (limits, message) => {
    const { cloud, files, upload } = await start(limits)
    cloud.fault({ path: UPLOAD, stall: 'headers' })
    await expect(upload({ files })).rejects.toThrow(message)
  })

  it('sends no video that has changed since it was picked', async () => {
    const { cloud, client, files, upload } = await start()
    const [file] = files
    truncateSync(file!.filePath, 5)
    await expect(upload({ files })).rejects.toThrow('第 1 集.mp4 在选择后有改动，请移除后重新选择。')
    expect(cloud.requestsTo(UPLOAD)).toEqual([])
    const whileSending = uploadFileToCloudDirect(client, file!, { archiveId: '', projectId: '' })
    await expect(whileSending).rejects.toThrow('第 1 集.mp4 读取本地视频失败：文件在上传时变短了')
  })
})

it('the list of jobs is asked for with the fields that say something', async () => {
  const { cloud, videos } = await start()
  for (const filter of [{}, { archiveId: ' a ', status: '', limit: 0 }, { limit: 1000 }, { limit: '5' }])
    await videos.listVideoAnalysisJobs(filter)
  expect(cloud.requestsTo(JOBS).map(({ query }) => String(query))).toEqual(['', 'archiveId=a&limit=1', 'limit=500', ''])
})

it('a failure tells what the cloud said, and a broken answer is none', async () => {
  const { cloud, videos } = await start()
  const errorWith = async (fault: Parameters<typeof cloud.fault>[0]) => {
    cloud.fault({ path: JOBS, ...fault })
    return videos.listVideoAnalysisArchives().then(JSON.stringify, ({ message }) => message)
  }
  expect([
    await errorWith({ status: 400, body: { message: '太忙', error: 'busy' } }),
    await errorWith({ status: 400, body: { error: '已停用' } }),
    await errorWith({ status: 502, body: '' }),
    await errorWith({ close: 'in-body' }),
  ]).toEqual([
    '读取视频分析档案失败：太忙',
    '读取视频分析档案失败：已停用',
    '读取视频分析档案失败：502 Bad Gateway',
    expect.stringMatching(/^读取视频分析档案失败：./),
  ])
  await expect(videos.cancelVideoAnalysisJob('  ')).rejects.toThrow('缺少视频分析任务 ID。')
})

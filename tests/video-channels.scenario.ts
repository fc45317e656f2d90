import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeTestVideo } from '@local-cloud/videos/testing'
import { startModelServer } from '@local-cloud/writing/testing'
import { toJsonText } from '@shared/channels/video-analysis'
import type { PickedVideoFile } from '@shared/video-analysis/types'
import { expect, test } from 'vitest'
import { openStudio } from './harness'

const UPLOAD = '/api/desktop/video-analysis/direct-upload'

test('videos go to the cloud, a model is shown pictures of them, and the results arrive', async () => {
  const { url, bodies } = await startModelServer(() => ({ deltas: ['灯下的人是她母亲。'] }))
  const studio = await openStudio({ cloud: { videoUpstream: { url, model: 'eye' } } })
  const paths = ['第１２集.mp4', 'S01E05.mp4', '1080.mp4', '空.mp4'].map((name) => join(studio.filesDir, name))
  const [twelfth, fifth, text, empty] = paths as [string, string, string, string]
  for (const path of [twelfth, fifth]) writeTestVideo(path, 2)
  writeFileSync(text, '这不是视频')
  writeFileSync(empty, '')

  const pick = (...chosen: string[]) => studio.chooseFiles(chosen, () => studio.call('pickVideoFiles', undefined))
  expect(await pick()).toEqual({ success: false, canceled: true, files: [] })
  expect(await pick(fifth, empty)).toMatchObject({ success: false, canceled: false, error: '空.mp4 是空文件。' })
  const picked = await pick(twelfth, fifth, text)
  const files: PickedVideoFile[] = picked.files ?? []
  expect(files.map(({ fileName }) => fileName)).toEqual(['第１２集.mp4', 'S01E05.mp4', '1080.mp4'])

  const created = await studio.call('createVideoAnalysisArchive', toJsonText({ name: ' 雾港来信 ' }))
  const archiveId = (created.success && created.result.archive?.archiveId) || ''
  const upload = () => studio.call('createVideoAnalysisUploads', toJsonText({ archiveId, files }))
  studio.cloud.fault({ path: UPLOAD })
  studio.cloud.fault({ path: UPLOAD, status: 413, body: '超出限额' })
  expect(await upload()).toEqual({ success: false, error: 'S01E05.mp4 上传到云端对象存储失败：HTTP 413 超出限额' })

  const uploaded = await upload()
  const receipts = uploaded.success ? uploaded.result : []
  const order = { archiveId, prompt: '写出转折', videoModelId: 'qwen3.6-plus', generateOptions: ['video_url'] }
  await studio.call('submitVideoAnalysisJobs', toJsonText({ ...order, files: receipts }))
  const listJobs = async () => {
    const answer = await studio.call('listVideoAnalysisJobs', toJsonText({ archiveId, limit: 80 }))
    return answer.success ? answer.result.jobs : []
  }
  await expect
    .poll(async () => (await listJobs()).map(({ status }) => status))
    .toEqual(['succeeded', 'succeeded', 'failed'])
  const jobs = await listJobs()
  expect(jobs[0]).toMatchObject({
    originalName: '第１２集.mp4',
    resultText: expect.stringContaining('灯下的人是她母亲。'),
  })
  expect(jobs[2]?.error).toContain('可能已损坏或不是视频')
  expect(JSON.stringify(bodies).match(/data:image\/jpeg;base64,\/9j\//g)).toHaveLength(4)
  expect(await studio.call('listVideoAnalysisArchives', undefined)).toMatchObject({
    result: { archives: [{ name: '雾港来信', taskCount: 3, completedCount: 2, runningCount: 0 }] },
  })
})

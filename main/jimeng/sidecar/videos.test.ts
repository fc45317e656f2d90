import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { asRecord, type UnknownRecord } from '@shared/values'
import { afterAll, expect, it } from 'vitest'
import { closeBrowserRoute } from './browser-route'
import type { VideoOptions } from './task'
import { serveJimeng } from './testing'
import { generateVideoWithRetry } from './videos'

const service = await serveJimeng()
const folder = mkdtempSync(join(tmpdir(), 'plotvane-videos-'))
afterAll(async () => {
  await closeBrowserRoute()
  rmSync(folder, { recursive: true })
})

const [first, last, voice] = ['first.png', 'last.png', 'voice.mp3'].map((name) => {
  const path = join(folder, name)
  writeFileSync(path, name)
  return path
})

const generate = (options: VideoOptions, model = 'seedance-2.5', prompt = '奔跑') =>
  generateVideoWithRetry(`jimeng-local/video-${model}`, prompt, options, service.sessionId)

function submitted() {
  const [submission] = service.submissions
  const [component] = submission!.draft.component_list as [{ abilities: { gen_video: UnknownRecord } }]
  const params = asRecord(component.abilities.gen_video.text_to_video_params)
  const [input] = params.video_gen_inputs as [UnknownRecord]
  const { benefit_type } = asRecord(asRecord(submission!.body.extend).m_video_commerce_info)
  return { ...submission!, params, input, benefit_type }
}

const bytesOf = (frame: unknown) => service.uploadOf(String(asRecord(frame).image_uri))?.bytes.toString()

it.each([
  ['seedance-2.5', { resolution: ' 1080P ', duration: 12.4 }, '竖屏', '16:9', 12, 'seedance_25_1080p_output'],
  ['seedance-2.5', { ratio: '5:4', duration: 45 }, '比例 4：3', '4:3', 30, 'seedance_25_720p_output'],
  [
    'seedance-2.5',
    { ratio: '5:4' },
    '镜头1时长3秒，镜头2时长4秒，总时长约7秒，竖屏',
    '9:16',
    7,
    'seedance_25_720p_output',
  ],
  ['seedance-2.0', { duration: 7 }, '', '16:9', 10, 'dreamina_video_seedance_20_pro'],
  ['seedance-2.0', { duration: 0 }, '第3秒视频变暗，镜头1时长3秒', '16:9', 10, 'dreamina_video_seedance_20_pro'],
  ['3.0-fast', { ratio: '3:4', resolution: '1080p' }, '5秒的视频', '3:4', 5, 'basic_video_operation_vgfm_v_three_1080'],
  ['s2.0', { duration: 10 }, '', '16:9', 5, 'basic_video_operation_vgfm_v_three'],
])('settles what %s makes of %j and "%s"', async (model, options, prompt, ratio, seconds, benefit) => {
  await generate(options, model, prompt)
  const { params, input, benefit_type } = submitted()
  expect([params.video_aspect_ratio, input.duration_ms, benefit_type]).toEqual([ratio, seconds * 1000, benefit])
  expect(input).toMatchObject({ prompt })
})

it('sends the first and the last picture, and a last one alone as the first', async () => {
  const { historyId, url } = await generate({ firstFramePath: first, lastFramePath: last })
  expect(url).toBe(`${service.origin}/results/${historyId}.mp4?sign=1`)
  const { first_frame_image, end_frame_image } = submitted().input
  expect([first_frame_image, end_frame_image].map(bytesOf)).toEqual(['first.png', 'last.png'])

  service.submissions = []
  await generate({ lastFramePath: last })
  expect(bytesOf(submitted().input.first_frame_image)).toBe('last.png')
  expect(submitted().input).not.toHaveProperty('end_frame_image')
})

it('submits reference media from a page of the service, with the voice of the character', async () => {
  const binding = { characterName: '小明', imageUrl: first!, audioUrl: voice }
  const seen: string[] = []
  const options = { images: ['', first!, last!], audios: [voice!], characterVoiceBindings: [binding], duration: 40 }
  const result = await generateVideoWithRetry(
    'jimeng-local/video-seedance-2.0',
    '@图1 在跑步',
    options,
    service.sessionId,
    {
      onHistoryId: (historyId) => seen.push(historyId),
    },
  )
  expect(seen).toEqual([result.historyId])
  const { isFromPage, input, benefit_type } = submitted()
  expect({ isFromPage, benefit_type }).toEqual({ isFromPage: true, benefit_type: 'dreamina_video_seedance_20_pro' })
  const { material_list, meta_list } = asRecord(input.unified_edit_input)
  expect(input).toMatchObject({ prompt: '', duration_ms: 15_000 })
  expect(material_list).toMatchObject([
    { image_info: { name: 'first.png' } },
    { image_info: { name: 'last.png' } },
    { audio_info: { name: '小明声音', duration: 1235 } },
  ])
  expect(meta_list).toMatchObject([
    { text: '小明：' },
    { meta_type: 'image', material_ref: { material_idx: 0 } },
    { text: '，小明的音色：' },
    { meta_type: 'audio', material_ref: { material_idx: 2 } },
    { text: '在跑步' },
  ])
})

it.each([
  [{ resolution: '4k' }, 'Seedance 2.0 不支持视频分辨率 4k，请选择 720p'],
  [{ images: ['a'], resolution: '1080p' }, 'Seedance 2.0 不支持视频分辨率 1080p，请选择 720p'],
  [{ images: Array(10).fill('a') }, '全能参考图片最多 9 个'],
  [{ images: [''], audios: ['a'] }, '全能参考至少需要 1 个图片或视频素材'],
])('sends nothing for %j', async (options, message) => {
  await expect(generate(options, 'seedance-2.0')).rejects.toThrow(message)
  expect(service.requests).toEqual([])
})

it('submits nothing that was called back during the uploads', async () => {
  const isUploaded = { shouldCancel: () => service.requests.some((request) => request.includes('get_upload_token')) }
  const options = { firstFramePath: first }
  const order = generateVideoWithRetry('jimeng-local/video-seedance-2.5', 'p', options, service.sessionId, isUploaded)
  await expect(order).rejects.toMatchObject({ code: 'VIDEO_GENERATION_CANCELLED' })
  expect(service.submissions).toEqual([])
})

it('starts no further upload after one has failed, and submits nothing', async () => {
  const images = [join(folder, 'none.png'), ...Array(8).fill(first)]
  const before = service.uploads().length
  await expect(generate({ images })).rejects.toThrow('文件不存在')
  expect(service.uploads().length - before).toBeLessThan(8)
  await expect(generate({ firstFramePath: images[0] })).rejects.toThrow('首帧/尾帧上传失败: 文件不存在')
  expect(service.submissions).toEqual([])
})

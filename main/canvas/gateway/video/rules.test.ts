import type { CanvasVideoModel } from '@shared/canvas/catalog/types'
import { describe, expect, it, test } from 'vitest'
import { managedSeedanceMediaSources, normalizeManagedSeedanceAssetRefs } from './media-sources'
import { managedSeedancePlaybackPath, parsePlaybackPath } from './output-paths'
import { injectManagedSeedanceCharacterVoicePromptReferences, normalizeManagedSeedancePrompt } from './prompt'
import { decodeManagedSeedanceDataUrl } from './reference-media'
import { parseCloudManagedVideoRequest, parseManagedSeedanceGenerateAudio } from './request'
import { managedSeedanceTaskIdentity, prefixedManagedSeedanceTaskId } from './task-identity'
import { aVideoModel } from './testing'
import { buildManagedSeedanceUploadPlan } from './upload-plan'

test.each([
  ['vq-tarnel-seedance:a:b', 'tarnel', 'a:b'],
  ['  vq-doubao-pool-seedance:8f2 ', 'doubao-pool', '8f2'],
  ['vq-autodl-comfyui:42', 'autodl', '42'],
  ['vq-seedance:7', 'tarnel', '7'],
  ['vq-autodl-comfyui:', undefined, undefined],
  ['vq-GlobalAI-seedance:1', undefined, undefined],
  [`vq-${'a'.repeat(65)}-seedance:1`, undefined, undefined],
  [undefined, undefined, undefined],
])('the submit id "%s" names a task of the line %s', (submitId, line, taskId) => {
  const identity = managedSeedanceTaskIdentity(submitId)
  expect([identity?.line, identity?.taskId]).toEqual([line, taskId])
  if (identity) expect(managedSeedanceTaskIdentity(prefixedManagedSeedanceTaskId(taskId!, line!))).toEqual(identity)
})

it('names every output by a path from which ordinary tasks are found again', () => {
  const output = { line: 'local', taskId: '8f2-a', outputIndex: 1 }
  expect(managedSeedancePlaybackPath(output)).toBe('/output/managed-seedance/local/8f2-a/result-2.mp4')
  expect(parsePlaybackPath(managedSeedancePlaybackPath(output))).toEqual(output)
  const path = managedSeedancePlaybackPath({ ...output, taskId: '../a:b', outputIndex: 0 })
  expect(path).toMatch(/\/local\/task_[\da-f]{64}\/result\.mp4$/)
  expect(() => managedSeedancePlaybackPath({ ...output, line: '..' })).toThrow('MANAGED_VIDEO_OUTPUT_LINE_INVALID')
})

describe('the prompt', () => {
  it('gets the notation of the one line that reads it', () => {
    expect(normalizeManagedSeedancePrompt(' 看@图片 2 的人，@图片0 和@音频10 ', 'tarnel')).toBe(
      '看@image2 的人，@图片0 和@audio10',
    )
    expect(normalizeManagedSeedancePrompt('看@图片 2', 'local')).toBe('看@图片 2')
  })

  const planOf = (images: string[], audios: string[], voices: [image: string, audio: string][]) =>
    buildManagedSeedanceUploadPlan({
      managed: { images, videos: [], audios },
      origin: '',
      normalizedImages: images,
      normalizedAudios: audios,
      characterVoiceBindings: voices.map(([imageUrl, audioUrl]) => ({ characterName: '林舟', imageUrl, audioUrl })),
    })

  it('names a voice right behind its character, whose picture it follows to the cloud', () => {
    const plan = planOf(['A', 'B'], ['X', 'Y'], [['B', 'Y']])
    expect(plan.entries.map(({ source, kindIndex }) => source + kindIndex)).toEqual(['A1', 'B2', 'Y2', 'X1'])
    expect(plan.bindings).toEqual([{ characterName: '林舟', imageIndex: 1, audioIndex: 2 }])
    const inject = (prompt: string, line = 'tarnel') =>
      injectManagedSeedanceCharacterVoicePromptReferences(prompt, line, plan)
    expect(inject('[image 2]说话，@audio2')).toBe('[image 2] @audio2说话，')
    expect(inject('@image12 和 <<<IMAGE_2>>> @audio2 。@audio1')).toBe('@image12 和 <<<IMAGE_2>>> @audio2。@audio1')
    expect(inject('@image1 @audio2')).toBe('@image1 @audio2')
    expect(inject('[image 2]说话，@audio2', 'local')).toBe('[image 2]说话，@audio2')
  })
})

it('takes the media from the first field that is there, and frames before other images', () => {
  expect(managedSeedanceMediaSources({ images: [], reference_images: ['a'] }, 'multimodal2video').images).toEqual([])
  expect(managedSeedanceMediaSources({ reference_image: ' a ' }, 'multimodal2video').images).toEqual(['a'])
  expect(managedSeedanceMediaSources({ images: ['a'], image: 'b' }, 'image2video').images).toEqual(['a', 'b'])
  const frames = { first: 'f', last: 'f', images: ['a', 'f'] }
  expect(managedSeedanceMediaSources(frames, 'frames2video').images).toEqual(['f', 'a'])
  const refs = [
    { imageUrl: 'a', kind: 'Video', name: '码头' },
    { url: '', type: 'image' },
    { url: 'b', type: 'model' },
  ]
  expect(normalizeManagedSeedanceAssetRefs(refs)).toEqual([{ url: 'a', type: 'video', label: '码头' }])
})

test.each([
  [{ generateAudio: ' Yes ' }, true],
  [{ generateAudio: 'off' }, false],
  [{ generateAudio: 'maybe', generate_audio: false }, undefined],
  [{ generateAudio: null, generate_audio: 0 }, false],
])('%o switches the sound %s', (body, isOn) => {
  expect(parseManagedSeedanceGenerateAudio(body, true)).toBe(isOn ?? true)
  expect(parseManagedSeedanceGenerateAudio(body, false)).toBe(isOn ?? false)
})

describe('a data URL', () => {
  const webp = Buffer.from('RIFF1234WEBP').toString('base64')
  it('is what its bytes are', () => {
    expect(decodeManagedSeedanceDataUrl(`data:image/png;BASE64,${webp}`, 'image')).toMatchObject({
      mimeType: 'image/webp',
      fileName: 'image-reference.webp',
    })
  })
  test.each([
    [`data:image/png;base64,${webp.slice(0, -1)}-`, 'SEEDANCE_REFERENCE_DATA_URL_INVALID'],
    ['data:image/png;base64,', 'SEEDANCE_REFERENCE_DATA_URL_INVALID'],
    [`data:image/svg+xml;base64,${webp}`, 'MANAGED_REFERENCE_MIME_REJECTED'],
    [`data:audio/wav;base64,${webp}`, 'MANAGED_REFERENCE_MIME_REJECTED'],
  ])('%s is refused', (source, code) => {
    expect(() => decodeManagedSeedanceDataUrl(source, 'image')).toThrow(code)
  })
})

describe('a request', () => {
  const ask = (body: object, model: CanvasVideoModel = aVideoModel(), task = 'multimodal2video') =>
    parseCloudManagedVideoRequest({ prompt: '雾港', ...body }, model, `/api/v2/dreamina/${task}`)
  const known = (line: string, modelId: string) =>
    aVideoModel({ managedVideo: { protocol: 'seedance-proxy', line, modelId, capabilities: {} }, aspectRatios: [] })
  const discount = known('globalai', 'sd_2.0_discount')

  it('gets what it leaves open from its model', () => {
    expect(ask({})).toMatchObject({ duration: 5, ratio: '16:9', resolution: '720p', generateAudio: false })
    const { durationRange, resolutions, defaultResolution, ...model } = discount
    expect(ask({ resolution: '1080P' }, { ...model, resolutions: [] })).toMatchObject({
      ...{ duration: 4, ratio: '16:9', resolution: '1080p', generateAudio: true },
    })
  })

  test.each([
    [{ prompt: ' ' }, 'PROMPT_REQUIRED'],
    [{ duration: 99 }, 'DURATION_INVALID'],
    [{ duration: 5.5 }, 'DURATION_INVALID'],
    [{ ratio: '2:1' }, 'RATIO_INVALID'],
    [{ resolution: '8k' }, 'RESOLUTION_INVALID'],
    [{ audios: ['a'] }, 'TOO_MANY_REFERENCES'],
    [{ duration: 6 }, 'DURATION_INVALID', known('meaicc', 'sd-2-c1')],
    [{ images: ['a', 'b'] }, 'TOO_MANY_REFERENCES', discount, 'image2video'],
    [{ videos: ['a'], audios: ['b'] }, 'SOUND_BESIDE_VIDEO', known('globalai', 'wan3.0-r2v')],
    [{ image: 'a' }, 'FRAMES_UNSUPPORTED', known('globalai', 'wan3.0-r2v'), 'image2video'],
  ] as const)('with %o is refused: %s', (body, code, model?: CanvasVideoModel, task?: string) => {
    expect(() => ask(body, model, task)).toThrow(`MANAGED_VIDEO_${code}`)
  })

  it('for work on a finished video goes to the line that does it, and to no other', () => {
    const kit = aVideoModel({
      managedVideo: { protocol: 'volcengine-mediakit', line: 'volcengine-mediakit', modelId: 'vs', capabilities: {} },
      videoModes: [{ label: '高清', value: 'video-upscale', allowedInputs: { video: 1 } }],
    })
    const upscale = { mode: 'video-upscale', videos: ['a'], prompt: '' }
    expect(ask(upscale, kit, 'video-tools')).toMatchObject({ operation: 'video-upscale', media: { videos: ['a'] } })
    expect(ask(upscale, kit, 'text2video')).toBeUndefined()
    expect(ask(upscale, aVideoModel(), 'video-tools')).toBeUndefined()
    const erase = { ...upscale, mode: 'video-erase-subtitles' }
    expect(() => ask(erase, kit, 'video-tools')).toThrow('MANAGED_VIDEO_OPERATION_INVALID')
    expect(() => ask({ ...upscale, videos: [] }, kit, 'video-tools')).toThrow('MANAGED_VIDEO_SOURCE_REQUIRED')
  })
})

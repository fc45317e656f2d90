/*
 * Feeds hand-built catalogs through the projection and compares the image, video, audio and tool
 * entries that come out. The builders below make a catalog that passes the basic checks, so a test
 * states just what it departs from. The last test goes one step further out: it runs the model
 * reader against a signed-in test cloud and overrides the answers of single paths. Its steps
 * depend on each other, because the overrides are used up by the readings in order.
 */
import { startSignedIn } from '@main/cloud/testing'
import { expect, it, vi } from 'vitest'
import { projectMediaCatalogModels } from './projection'
import { createCanvasModelReader } from './runtime-models'

/**
 * The index signature lets a test add further stored fields, such as disabled or mediaLine,
 * without listing them here.
 */
interface Given {
  provider: string
  modelId: string
  type?: string
  capabilities?: object
  [field: string]: unknown
}

/**
 * The extra fields are spread last, so a test can replace a derived one. A modelKey that
 * contradicts provider and modelId is made that way.
 */
const aModel = ({ provider, modelId, ...more }: Given) => ({
  type: 'image',
  enabled: true,
  provider,
  modelId,
  modelKey: `${provider}::${modelId}`,
  name: modelId,
  ...more,
})

/** Every provider that a model names is there and open, unless it is given. */
function aCatalog(models: Given[], providers: object[] = []) {
  // The set keeps a provider that several models name from entering the pool more than once.
  const named = [...new Set(models.map(({ provider }) => provider))]
  // The name ends in the last piece of the id after a colon or hyphen, so 'desktop-line:local'
  // becomes '线路 local'. The expected labels rest on this.
  const pool = named.map((id) => ({ id, name: `线路 ${id.split(/[:-]/).at(-1)}`, hasApiKey: true }))
  // Given providers stand before the derived ones. The projection takes the first provider with a
  // matching id, so a closed one given by a test hides the open one made here.
  return { mediaCatalogVersion: 1, models: models.map(aModel), providerPool: [...providers, ...pool] }
}

const project = (...args: Parameters<typeof aCatalog>) => projectMediaCatalogModels(aCatalog(...args))

// One catalog holds both the models that must appear and those that must not: 'off' is disabled,
// 'c' sits on a line without a key, and the modelKey of 'd' names another provider.
it('offers the image models of open lines, named apart and with the cloud’s own modes', () => {
  const provider = 'desktop-line:local'
  const { image } = project(
    [
      { provider, modelId: 'a', name: '画师', capabilities: { resolutions: ['1K', '2K', '4K'], maxImages: 4 } },
      {
        provider,
        modelId: 'b',
        name: '画师',
        maxReferenceImages: '许多',
        capabilities: { maxImages: 4, imageModes: [] },
      },
      { provider, modelId: 'off', name: '画师', disabled: true },
      { provider: 'desktop-line:line1', modelId: 'gpt-image-2.5-flare', name: '画师' },
      { provider: 'desktop-line:closed', modelId: 'c' },
      { provider, modelId: 'd', modelKey: 'desktop-line:other::d' },
      {
        provider: 'desktop-line:miaowuai',
        modelId: 'midjourney-v7',
        capabilities: { modes: [{ key: 'image-to-image', allowedInputs: { image: 9 } }, 'unknown'], maxImages: 2 },
      },
    ],
    [{ id: 'desktop-line:closed', hasApiKey: false }],
  )
  // Models a and b share provider and name, so their ids are added in brackets. The model on line1
  // has the same name but another provider and stays as it is. The catalog names no default, so
  // the choice of the line1 model comes from preferredCanvasImageModelValue.
  expect(image.map(({ label, image: { isDefault } }) => [label, isDefault])).toEqual([
    ['线路 local · 画师 [a]', false],
    ['线路 local · 画师 [b]', false],
    ['GRSAI · 画师', true],
    ['线路 miaowuai · midjourney-v7', false],
  ])
  // Just the preferred 2K moves to the front; 1K and 4K keep their order behind it.
  expect(image[0]?.resolutions).toEqual(['2K', '1K', '4K'])
  const modes = image.map(({ imageModes }) =>
    imageModes.map(({ label, allowedInputs }) => [label, allowedInputs.image]),
  )
  // The limits come about in different ways. Model a has its own maxImages of 4, and the line1
  // model names none and gets that line's default of 4. Model b declares an empty list and so has
  // no modes. The last one asks for 9 images but is held to its maxImages of 2, loses its unknown
  // mode and gains text-to-image in front.
  expect(modes).toEqual([
    [
      ['文生图', undefined],
      ['图生图', 4],
    ],
    [],
    [
      ['文生图', undefined],
      ['图生图', 4],
    ],
    [
      ['文生图', undefined],
      ['图生图', 2],
    ],
  ])
})

// Covers the models that the general image projection leaves to the stricter one for this line.
it('knows the line with qualities by its protocol', () => {
  const provider = 'desktop-line:image968'
  const protocol = 'image968-openai-images'
  const capabilities = {
    ratios: ['16:9', '1:1'],
    resolutions: ['1k', '2k'],
    quality: ['low', 'medium'],
    defaultResolution: '2K',
  }
  // The protocol may stand on the model itself or in its mediaLine, and requestFormat may differ
  // in case. The model 'foreign' has the right requestFormat but the wrong protocol, which is
  // enough to drop it.
  const { image } = project([
    { provider, modelId: 'fine', protocol, requestFormat: protocol.toUpperCase(), capabilities },
    {
      provider,
      modelId: 'text-only',
      mediaLine: { protocol },
      requestFormat: protocol,
      capabilities: { maxImages: 0 },
    },
    { provider, modelId: 'foreign', protocol: 'other', requestFormat: protocol },
  ])
  // The first model names no limit and gets the default, so it takes text and images. A limit of 0
  // leaves text alone.
  expect(image.map(({ value, supportedReferenceTypes }) => [value, supportedReferenceTypes.length])).toEqual([
    [`${provider}::fine`, 2],
    [`${provider}::text-only`, 1],
  ])
  // The wanted '2K' finds '2k' regardless of case, and the catalog's own spelling is what comes
  // out. Quality prefers medium although low stands first, while the ratio has no preference and
  // takes the first.
  expect(image[0]?.advancedParams?.map(({ key, default: chosen }) => [key, chosen])).toEqual([
    ['aspectRatio', '16:9'],
    ['resolution', '2k'],
    ['quality', 'medium'],
  ])
})

it('offers the video models whose line and protocol fit together', () => {
  const video = (provider: string, modelId: string, more: object = {}): Given => ({
    provider,
    modelId,
    type: 'video',
    ...more,
  })
  const local = 'desktop-local-seedance-api'
  const line = { providerKey: 'local', protocol: 'seedance-proxy' }
  const upscale = { providerKey: 'globalai', protocol: 'globalai-super-resolution' }
  // Five videos are declared here on purpose: the expected entry allows 3, which shows that the
  // declared number is capped.
  const onlyProcesses = {
    supportsTextToVideo: false,
    videoModes: [{ key: 'video-upscale', allowedInputs: { video: 5 } }],
  }
  // Ten models go in and six come out. The 8k upscaler, the doubao-pool model, the model whose
  // line is autodl under the local provider, and the one whose line has no protocol are left out.
  const config = aCatalog([
    video(local, 'range', {
      mediaLine: line,
      capabilities: { durations: [5, 10], supportsFrameMode: true, maxImages: 2 },
    }),
    video(local, 'fixed', { mediaLine: line, capabilities: { durations: [5], ...onlyProcesses } }),
    video('desktop-autodl-comfyui', 'workflow'),
    video('desktop-meaicc-seedance-api', 'sd-2'),
    video('desktop-globalai-seedance-api', 'superResolution-1080p-highfps', { mediaLine: upscale }),
    video('desktop-globalai-seedance-api', 'wan3.0-r2v'),
    video('desktop-globalai-seedance-api', 'superResolution-8k-highfps', { mediaLine: upscale }),
    video('desktop-doubao-pool-seedance-api', 'any'),
    video(local, 'wrong-line', { mediaLine: { providerKey: 'autodl', protocol: 'seedance-proxy' } }),
    video(local, 'no-protocol', { mediaLine: { providerKey: 'local' } }),
  ])
  // The sd-2 model carries no capabilities in the catalog, so the durations, resolution and ratio
  // expected of it below can be traced to this older configuration.
  const seedanceLines = { meaicc: { durations: [4, 15], resolution: '720p', ratios: ['16:9'], defaultModel: 'sd-2' } }
  const models = projectMediaCatalogModels(config, { runtimeConfig: { seedanceLines } }).video

  // Each model is flattened to three strings to keep the comparison readable. The value need not
  // repeat the stored key: 'desktop-autodl-comfyui' comes out with '-api' added to the provider.
  expect(
    models.map(({ value, managedVideo: { protocol, line: on }, videoModes, supportedReferenceTypes }) => [
      `${value} ${protocol} ${on}`,
      videoModes.map((mode) => mode.value).join(' '),
      supportedReferenceTypes.join(' '),
    ]),
  ).toEqual([
    [`${local}::range seedance-proxy local`, 'multimodal text-to-video first-frame i2v-first-last-frame', 'text image'],
    [`${local}::fixed seedance-proxy local`, 'video-upscale', 'text'],
    ['desktop-autodl-comfyui-api::workflow autodl-comfyui autodl', 'multimodal', 'text image audio'],
    [
      'desktop-meaicc-seedance-api::sd-2 seedance-proxy meaicc',
      'multimodal text-to-video first-frame i2v-first-last-frame',
      'text image video audio',
    ],
    [
      'desktop-globalai-seedance-api::superResolution-1080p-highfps globalai-super-resolution globalai',
      'multimodal text-to-video first-frame i2v-first-last-frame',
      'text image video audio',
    ],
    [
      'desktop-globalai-seedance-api::wan3.0-r2v seedance-proxy globalai',
      'multimodal text-to-video',
      'text image video audio',
    ],
  ])
  // The names follow the order of the catalog, so a model inserted before these four would shift
  // them.
  const [range, fixed, workflow, legacy] = models
  // Two durations, 5 and 10, become a range with a slider that starts at 5. The single duration of
  // the next model is fixed instead and gets no advanced parameter.
  expect(range).toMatchObject({ durationRange: { min: 5, max: 10, default: 5 }, advancedParams: [{ type: 'slider' }] })
  expect(fixed).toMatchObject({ fixedDuration: 5, advancedParams: [], videoModes: [{ allowedInputs: { video: 3 } }] })
  expect(workflow).not.toHaveProperty('durationRange')
  expect(legacy).toMatchObject({
    durationRange: { min: 4, max: 15 },
    resolutions: ['720p'],
    aspectRatios: ['16:9'],
    video: { isDefault: true },
  })
})

// Neither model has capabilities and no older configuration is passed, so the values expected here
// are the built-in ones.
it('offers no more than a request may ask of a model about which the cloud says nothing', () => {
  const of = (provider: string, modelId: string) => ({ provider, modelId, type: 'video' })
  const config = aCatalog([
    of('desktop-meaicc-seedance-api', 'sd-2-c6'),
    of('desktop-globalai-seedance-api', 'wan3.0-r2v'),
  ])
  // toMatchObject compares the length of arrays, so the empty objects still demand exactly four
  // modes while leaving the last three open.
  expect(projectMediaCatalogModels(config).video).toMatchObject([
    {
      ...{ durationRange: { min: 5, max: 30, default: 5 }, allowedDurations: [5, 10, 15, 30] },
      ...{ aspectRatios: ['16:9', '9:16', '1:1', '4:3', '3:4'] },
      videoModes: [{ value: 'multimodal', allowedInputs: { image: 4, video: 3, audio: 1 } }, {}, {}, {}],
    },
    { resolutions: ['480p', '720p', '1080p'], defaultResolution: '480p', audioVisual: false },
  ])
})

// The same catalog is projected twice, first with the account's gateway and the workflow origin,
// then without both, so the difference shows what depends on them.
it('offers speech where the account has its gateway, and the separation tool from its own service only', () => {
  const provider = 'desktop-line:speech'
  const audio = (modelId: string, more: object = {}): Given => ({
    provider,
    modelId,
    type: 'audio',
    protocol: 'audio',
    ...more,
  })
  // Both the provider key and the workflow id must match for a model to count as the separation
  // tool.
  const separation = { providerKey: 'runninghubwf', workflow: { workflowId: '2047408096384917505' } }
  // The second seed-audio-1.0 offers flac alone and has no entry in the result. The 'split' model
  // is of type audio too, yet it appears as a tool and not in the audio list.
  const config = aCatalog(
    [
      audio('seed-audio-1.0', { capabilities: { audioModes: [{ key: 'seed-audio', allowedInputs: { image: 7 } }] } }),
      audio('seed-tts-2.0', { capabilities: { formats: ['flac', 'wav'], sampleRates: [16_000] } }),
      audio('seed-audio-1.0', { capabilities: { formats: ['flac'] } }),
      { provider: 'workflows', modelId: 'split', type: 'audio', name: '人声分离', mediaLine: separation },
    ],
    [{ id: 'workflows', hasApiKey: true, baseUrl: 'https://workflows.invalid/' }],
  )
  const gateway = { value: 'volcengine-speech::seed-tts-2.0', label: '语音' }
  const accountModels = { llm: [], image: [], video: [], audio: [gateway], lipsync: [] }
  // The provider's address ends in a slash and this origin does not. They match because the
  // projection cuts the slash before it compares.
  const workflowOrigins = ['https://workflows.invalid']

  const full = projectMediaCatalogModels(config, { accountModels, workflowOrigins })
  // The declared 7 images come out as 3. Of flac and wav only wav remains, and the sample rate
  // turns from a number into the text '16000' as a default.
  expect(full.audio).toMatchObject([
    { managedAudio: { protocol: 'canvas-audio-proxy' }, audioModes: [{ allowedInputs: { image: 3, audio: 0 } }] },
    {
      managedAudio: { protocol: 'audio-gateway', gatewayModel: gateway.value },
      audio: { formats: ['wav'], sampleRates: [16_000], supportsReferenceAudio: false },
      advancedParams: [{ key: 'format', default: 'wav' }, { default: '16000' }, { key: 'speaker' }, {}, {}, {}],
    },
  ])
  expect(full.mediaTools.audioSeparation).toMatchObject({ label: '人声分离', upstreamOrigin: workflowOrigins[0] })

  // Without accountModels the speech model has no gateway and disappears; without workflowOrigins
  // no address is accepted, so there is no tool.
  const bare = projectMediaCatalogModels(config)
  expect(bare.audio.map(({ managedAudio }) => managedAudio.modelId)).toEqual(['seed-audio-1.0'])
  expect(bare.mediaTools).toEqual({})
})

it('reads the three lists of the cloud, and does without the oldest', async () => {
  const CONFIG = '/api/desktop/canvas-pro/api/config'
  const RUNTIME = '/api/desktop/runtime-config'
  const { cloud, client } = await startSignedIn()
  const readerOf = (desktopConfigReadToken: string) =>
    createCanvasModelReader({ cloud: client, desktopConfigReadToken, workflowOrigins: [] })
  // This reading meets no override and uses the test cloud's own catalog. It is also the first of
  // the four config requests counted further down.
  const local = await readerOf('')()
  expect([local.image, local.video, local.audio].map(({ length }) => length)).toEqual([1, 1, 2])
  const body = { ...aCatalog([{ provider: 'desktop-line:local', modelId: 'a' }]), revision: 7 }
  // Three answers cover the next three readings: the one without a token, the one that survives
  // status 500 and the one that fails with 403.
  cloud.fault({ path: CONFIG, status: 200, body, times: 3 })

  expect(await readerOf('')()).toMatchObject({ revision: 7, image: [{ value: 'desktop-line:local::a' }] })
  // An empty token means that the older list is not even requested.
  expect(cloud.requestsTo(RUNTIME)).toEqual([])

  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  cloud.fault({ path: RUNTIME, status: 500 })
  // Status 500 on the older list costs only a warning, and the models still come from the media
  // catalog.
  expect((await readerOf('plum')()).image).toHaveLength(1)
  expect(warn).toHaveBeenCalledWith('[canvas] 旧版画布线路不可用 (500)，使用云端媒体目录')
  expect(cloud.requestsTo(RUNTIME)[0]?.headers['x-desktop-config-token']).toBe('plum')

  cloud.fault({ path: RUNTIME, status: 403 })
  await expect(readerOf('plum')()).rejects.toThrow('读取云端画布线路失败 (403)')
  // The 403 rejects the reader while its config request may still be under way. Waiting for the
  // fourth request makes sure that the last of the three prepared answers is taken before the next
  // override is set.
  await cloud.waitForRequest(CONFIG, 4)
  cloud.fault({ path: CONFIG, status: 502 })
  await expect(readerOf('')()).rejects.toThrow('读取云端媒体目录失败 (502)')
  // The answer succeeds as a request, but a version other than 1 is refused when the catalog is
  // read.
  cloud.fault({ path: CONFIG, status: 200, body: { mediaCatalogVersion: 2 } })
  await expect(readerOf('')()).rejects.toThrow('云端媒体线路目录暂不可用')
})

import { takesImageResolution } from '@shared/images/models'
import { expect, test } from 'vitest'
import { GatewayMemory } from '../memory'
import { decodeManagedImageOutputPayload } from './decode'
import { generationFailureFields, imageGenerationErrorFields } from './failure'
import { isManagedImageModel, resolveAihubCanvasImageModel } from './managed-models'
import { resolveManagedImageMode } from './mode'
import { rememberManagedImageOutput } from './outputs'
import { parseManagedCanvasImageRequest } from './request'
import { anImageModel } from './testing'
import { imageGenerationReferenceFields } from './trace'

const PIXEL_MODEL = 'desktop-line:line1::gpt-image-2-vip'

test.each([
  ['gpt-image-2.5-flare', true],
  ['desktop-line:line5::seedream/4.0', true],
  ['aihub:openai%2Fgpt-image:image', true],
  ['aihub:%zz:image', false],
  ['dreamina/seedream::4', false],
  ['jimeng-local/seedream::4', false],
  ['https://example.com/a::b', false],
  ['nano-banana', false],
])('%s is a managed image model: %s', (model, isManaged) => {
  expect(isManagedImageModel(model)).toBe(isManaged)
})

test('a model of the hub has the key that the cloud knows', () => {
  expect(resolveAihubCanvasImageModel(' AIHUB:openai%2Fgpt-image:image')).toBe('desktop-line:aihub::openai/gpt-image')
  expect(resolveAihubCanvasImageModel('aihub:%zz:image')).toBeUndefined()
})

test.each([
  [PIXEL_MODEL, { size: '2k', aspectRatio: '16:9' }, { size: '2048x1152' }],
  [PIXEL_MODEL, { size: '2k', aspectRatio: '5:4' }, { size: '5:4' }],
  ['desktop-line:image968::m', { size: '3:4', resolution: '2K' }, { size: '3:4', resolution: '2k' }],
  ['desktop-line:image968::m', { size: '1024x1024' }, {}],
  [
    'desktop-line:miaowuai::midjourney',
    { size: '2k', aspectRatio: '16:9' },
    { size: '16:9', aspectRatio: '16:9', resolution: '2K' },
  ],
  ['desktop-line:line5::m', { size: '800X600', aspectRatio: '4:3', resolution: '1K' }, { size: '800X600' }],
])('%s with %o is ordered as %o', (model, given, dimensions) => {
  const request = { model, prompt: ' 雾港 ', seed: 0, ...given }
  expect(parseManagedCanvasImageRequest(request)).toEqual({ canvasModel: model, prompt: '雾港', ...dimensions })
})

test('the canvas offers resolutions exactly where another one changes the order', () => {
  const order = (model: string, resolution: string) =>
    JSON.stringify(parseManagedCanvasImageRequest({ model, prompt: '雨', aspectRatio: '16:9', resolution }))
  const lines = ['line5::m', 'image968::m', 'miaowuai::m', 'line1::gpt-image-2.5-flare']
  const models = lines.map((line) => `desktop-line:${line}`)
  expect(models.map(takesImageResolution)).toEqual(models.map((model) => order(model, '1K') !== order(model, '2K')))
  // The cloud's gateway orders 2K of it in any case.
  expect(takesImageResolution('desktop-line:mw::gpt-image-2.5-flare')).toBe(false)
})

test('a request names its model in any of three fields, and its images in one of two', () => {
  const body = { model: 'dreamina/4', canvasModel: PIXEL_MODEL, prompt: '雨', images: ['/output/a.png', 3, ' '] }
  expect(parseManagedCanvasImageRequest(body)).toMatchObject({
    canvasModel: PIXEL_MODEL,
    imageDataUrls: ['/output/a.png'],
  })
  expect(parseManagedCanvasImageRequest({ ...body, imageDataUrls: [] })).not.toHaveProperty('imageDataUrls')
  for (const refused of [{ canvasModel: '' }, { prompt: ' ' }, { mode: 'Text-To-Image' }]) {
    expect(parseManagedCanvasImageRequest({ ...body, ...refused })).toBeUndefined()
  }
})

const TEXT = 'text-to-image'
const IMAGE = 'image-to-image'
const REQUIRED = 'MANAGED_IMAGE_REFERENCE_REQUIRED'
test.each([
  [[TEXT, IMAGE], undefined, 1, IMAGE],
  [[TEXT, IMAGE], undefined, 0, TEXT],
  [[TEXT, IMAGE], TEXT, 1, TEXT],
  [[TEXT, IMAGE], IMAGE, 0, REQUIRED],
  [[TEXT, IMAGE], 'inpaint', 1, 'MANAGED_IMAGE_MODE_UNAVAILABLE'],
  [[IMAGE], TEXT, 1, IMAGE],
  [[IMAGE], TEXT, 0, REQUIRED],
  [[IMAGE], undefined, 0, REQUIRED],
  [['upscale'], undefined, 1, undefined],
])('a model with %o that is asked for %s with %i references: %s', (modes, requested, references, outcome) => {
  const model = anImageModel({ imageModes: modes.map((value) => ({ label: '', value, allowedInputs: {} })) })
  const resolve = (value: string) => {
    const catalog = { llm: [], lipsync: [], image: [{ ...model, value }], video: [], audio: [], mediaTools: {} }
    return resolveManagedImageMode(catalog, value, requested, references)
  }
  if (outcome?.startsWith('MANAGED_'))
    expect(() => resolve(model.value)).toThrow(expect.objectContaining({ code: outcome }))
  else expect(resolve(model.value)).toBe(outcome)
  if (requested !== 'inpaint' && modes.includes(IMAGE)) {
    expect(resolve('desktop-line:miaowuai::midjourney-7')).toBe(references ? IMAGE : TEXT)
  }
})

test('the gateway holds the newest images, as many as have room', () => {
  const { managedImageOutputsByPath: outputs } = new GatewayMemory()
  const bytes = Buffer.alloc(64 * 1024 * 1024)
  const keep = (taskId: string) =>
    rememberManagedImageOutput(outputs, taskId, { bytes, mimeType: 'image/png', extension: 'png' })
  const [first, second] = ['a', 'b', 'c', 'd', 'a', 'e'].map(keep)
  expect(outputs.has(second!)).toBe(false)
  expect([outputs.size, outputs.has(first!)]).toEqual([4, true])
  expect(keep('/.')).toBe('/output/managed-image/--/result.png')
  expect(keep(' ')).toMatch(/^\/output\/managed-image\/canvas-image-[\da-f-]{36}\/result\.png$/)
})

test.each([
  [{ imageBase64: 'AAAA', mimeType: 'image/webp; q=1', imageUrl: 'data:,' }, { extension: 'webp' }],
  [{ url: 'data:IMAGE/JPEG;base64,AAAA' }, { mimeType: 'image/jpeg', extension: 'jpg' }],
  [{ imageUrl: 'data:image/png,AAAA' }, 'DATA_URL_INVALID'],
  [{ imageBase64: 'AA===' }, 'BASE64_INVALID'],
  [{ imageBase64: 'AAAA', mimeType: 'image/svg+xml' }, 'MIME_UNSUPPORTED'],
  [{ success: true }, undefined],
])('%o holds %o', async (payload, outcome) => {
  const decoded = decodeManagedImageOutputPayload(payload)
  if (typeof outcome === 'string') await expect(decoded).rejects.toThrow(`CANVAS_MANAGED_IMAGE_${outcome}`)
  else if (outcome) expect(await decoded).toMatchObject(outcome)
  else expect(await decoded).toBeUndefined()
})

test('a failure tells where it happened, and nothing that it should not', () => {
  const reset = Object.assign(new Error('x'), { code: 'ECONNRESET' })
  const failure = Object.assign(new Error('云端繁忙', { cause: new Error('y', { cause: reset }) }), {
    ...{ statusCode: 503, code: 'busy', generationStage: 'cloud-submit', referenceIndex: 0, modelId: '/etc/passwd' },
  })
  const { errorMessage, errorDetail, ...fields } = generationFailureFields(failure)
  expect(fields).toEqual({ httpStatus: 503, generationStage: 'cloud-submit' })
  expect(errorMessage).toMatch(/^云端繁忙/)
  expect(imageGenerationErrorFields(failure)).toEqual({ errorKind: 'transport', errorCode: 'ECONNRESET' })
  expect(imageGenerationErrorFields({ status: 404 })).toMatchObject({
    ...{ status: 404, errorCode: 'IMAGE_GENERATION_UNCLASSIFIED' },
  })
  expect(imageGenerationReferenceFields(['data:image/png;base64,AAAA', 7])).toEqual({
    ...{ referenceCount: 2, referenceKinds: ['data-url', 'other'], referenceBytes: 3 },
  })
})

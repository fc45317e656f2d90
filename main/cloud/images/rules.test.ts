import { expect, test } from 'vitest'
import { findCloudGatewayImagePayload, recoverableDesktopImageOutputs } from './answer'
import { normalizeCloudImageDimensions, resolveGraphCloudImageDimensions } from './dimensions'
import { applyGptImage2RequestPolicy, applyRuntimeImageRequestPolicy, isExplicitHighQualityRequest } from './policy'
import { validateSceneImageProviderTrace } from './reference-checks'
import { isManagedForcedImageModel } from './request-bodies'

test.each([
  [{ aspectRatio: '16:9' }, '2048x1152', '2K'],
  [{ size: '4k', aspectRatio: '9:16' }, '2160x3840', '4k'],
  [{ size: '1024x1536', aspectRatio: '16:9' }, '1536x864', ''],
  [{ size: '1000x1500', aspectRatio: '2:3' }, '1000x1500', ''],
  [{ size: '3K' }, '3K', ''],
  [{ aspectRatio: 'auto' }, '1024x1536', ''],
])('the dimensions of %j', (request, size, resolution) => {
  expect(normalizeCloudImageDimensions(request, '1024x1536')).toMatchObject({ size, resolution })
})

test.each([
  [{ size: '2048x1152' }, '1K'],
  [{ resolution: '2K' }, '1K'],
  [{ resolution: '4k' }, '4k'],
  [{ resolution: '3K' }, '不支持分辨率 3K'],
  [{ resolution: '3K', requestKind: 'scene_nine_grid' }, '3K'],
  [{ aspectRatio: '1:1' }, '不支持画幅 1:1'],
])('a model with fixed resolutions takes %j as %s', async (request, outcome) => {
  const model = 'mw::midjourney-v7'
  const catalog = {
    cloudFetch: async () => Response.json({}),
    projectMediaCatalogModels: () => ({ image: [{ value: model, resolutions: ['1K', '4K'], aspectRatios: ['16:9'] }] }),
  }
  const asked = { requestKind: 'prop', aspectRatio: '16:9', ...request }
  const settled = await resolveGraphCloudImageDimensions(catalog, asked, { model }).then(
    ({ resolution }) => resolution,
    ({ message }) => message,
  )
  expect(settled).toContain(outcome)
})

test.each([
  [{}, '1360x2048'],
  [{ size: '1152x2048' }, '1152x2048'],
  [{ size: '9:16' }, '1152x2048'],
  [{ size: '1K' }, '2048x1152'],
  [{ size: '1024x1536', aspectRatio: '16:9' }, '2048x1152'],
])('a model with one resolution draws %j in its shape', async (request, size) => {
  const catalog = { cloudFetch: async () => Response.json({}), projectMediaCatalogModels: () => ({ image: [] }) }
  const options = { model: 'desktop-line:mw::gpt-image-2.5-flare', defaultSize: '1024x1536' }
  expect(await resolveGraphCloudImageDimensions(catalog, request, options)).toMatchObject({ size, resolution: '2K' })
})

test('which models are forced, and which are always of high quality', () => {
  const forced = ['a::gpt-image-2', 'tansy-image-v2', 'Jimeng-Local/x', 'x-libtv-cli', ''].filter(
    isManagedForcedImageModel,
  )
  expect(forced).toEqual(['a::gpt-image-2'])
  const fine = ['m-4K', 'line::m_4k', 'm.4k-alt.x', 'x2k-4k']
  const models = [...fine, 'm-2k-4k', 'm4k']
  expect(models.filter((model) => isExplicitHighQualityRequest({ model }))).toEqual(fine)
})

test.each([
  [{ model: 'gpt-image-2' }, 'medium'],
  [{ model: 'gpt-image-2', size: '3840x2160' }, 'high'],
  [{ model: 'a/gpt-image-2.5-flare', quality: 'HIGH' }, 'high'],
  [{ model: 'gpt-image-2.5-flare', quality: 'ultra', qualityIntent: '4k' }, 'medium'],
  [{ model: 'other' }, undefined],
])('the quality of %j', (input, quality) => {
  const policy = applyGptImage2RequestPolicy({ ...input, purePrompt: true, negativePrompt: '文字' })
  expect([policy.quality, policy.negativePrompt]).toEqual([quality, undefined])
})

test('a runtime model outside the family keeps its prompt', () => {
  const request = { prompt: ' 雨 ', quality: 'HIGH', size: 'auto' }
  expect(applyRuntimeImageRequestPolicy({ model: 'other' }, request)).toEqual({ ...request, quality: 'high', size: '' })
})

test.each([
  [undefined, { referenceCount: 0 }, ''],
  [undefined, { referenceCount: 1, referenceOnlyStyle: true }, ''],
  [undefined, { referenceCount: 1 }, '云端未返回母图图生图凭证'],
  [{ mode: 'generate', referenceCount: 1 }, { referenceCount: 1 }, '云端未消费母图参考图片'],
  [{ mode: 'edit', referenceCount: '2', imageModel: 'm' }, { referenceCount: 1, requireNineGrid: true }, ''],
  [{ mode: 'generate', model: '', imageModel: 'm' }, { referenceCount: 0, requireNineGrid: true }, '实际默认生图模型'],
  [{ mode: 'edit', model: 'm' }, { referenceCount: 0, requireNineGrid: true }, '没有使用默认模型文生图模式'],
])('the trace %j for %j', (trace, requirements, refusal) => {
  const check = expect(() => validateSceneImageProviderTrace(trace, requirements))
  if (refusal) check.toThrow(refusal)
  else check.not.toThrow()
})

test('an image is found through lists and JSON texts, down to eight levels', () => {
  const answer = {
    revised_prompt: '雨',
    note: 'ok',
    output: ['text', JSON.stringify({ b64: 'x', mimeType: 'image/gif' })],
  }
  expect(findCloudGatewayImagePayload(answer)).toEqual({ imageValue: 'x', revisedPrompt: '雨', mimeType: 'image/gif' })
  const nested = (levels: number): object => (levels ? { inner: nested(levels - 1) } : { url: 'x' })
  expect([8, 9].map((levels) => findCloudGatewayImagePayload(nested(levels))?.imageValue)).toEqual(['x', undefined])
})

test('outputs must be few and must be images', () => {
  const output = { mimeType: 'IMAGE/PNG; q=1', sizeBytes: 0 }
  expect(recoverableDesktopImageOutputs({ outputs: [output] })).toEqual([{ index: 0, mimeType: 'image/png' }])
  expect(() => recoverableDesktopImageOutputs({ outputs: Array(17).fill(output) })).toThrow('数量超过限制')
  expect(() => recoverableDesktopImageOutputs({ outputs: [{ mimeType: 'image/svg+xml' }] })).toThrow('类型无效')
})

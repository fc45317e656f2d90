import { createManagedModelCatalog } from '@main/canvas/catalog/managed'
import { deferred } from '@shared/async/waits'
import type { ProjectedCatalog } from '@shared/canvas/catalog/projected'
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'
import type { PublicSession } from '@shared/cloud/types'
import { expect, test } from 'vitest'
import { startTestGateway } from '../testing'

const media = {
  provider: 'p',
  providerName: '线路',
  pricing: null,
  aspectRatios: [],
  resolutions: [],
  supportedReferenceTypes: [],
}

function writer(value: string, writing: object, more = {}) {
  return { value, label: value, writing: { protocol: 'responses' as const, ...writing }, ...more }
}

test('the canvas gets the models that are switched on, with their named fields only', async () => {
  const { catalog, request, diagnostics } = await startTestGateway()
  catalog.revision = 7
  catalog.llm = [
    writer('plain', { endpoint: 'https://plum.example' }, { apiKey: 'plum' }),
    writer('off', {}, { llm: { disabled: true } }),
    writer('recommended', { tags: ['Recommended'] }),
    writer('default', { isDefault: true }),
    { value: 'no-writer', label: 'x' },
  ]
  const mode = { label: '图生图', value: 'image-to-image', allowedInputs: { image: 1001, text: 10 } }
  const image = { ...media, value: 'image', label: ' 画 ', image: { isDefault: true }, imageModes: [mode] }
  catalog.image = [
    { ...image, resolutions: ['2K', ''], pricing: { unit: 'call', amount: '0.5', currency: 'CNY' } },
    { ...image, value: 'off', image: { disabled: true } },
    { ...image, value: ' ' },
  ]

  const answer = (await (await request('/api/v2/vq/model-catalog')).json()) as ProjectedCatalog
  const { agent, text, image: images } = answer.modelsByType
  expect(answer).toMatchObject({ success: true, revision: 7, updatedAt: null, mediaTools: {} })
  expect(agent.map(({ value }) => value)).toEqual(['default', 'recommended', 'plain'])
  expect(text).toEqual([])
  expect(images).toEqual([
    {
      value: 'image',
      label: '画',
      provider: 'p',
      providerName: '线路',
      image: { isDefault: true },
      pricing: { unit: 'call', amount: '0.5', currency: 'CNY' },
      resolutions: ['2K'],
      imageModes: [{ label: '图生图', value: 'image-to-image', allowedInputs: { text: 10 } }],
    },
  ])
  expect(JSON.stringify([answer, diagnostics])).not.toContain('plum')
})

test('without a catalog the canvas is told so, and may ask again', async () => {
  const { request } = await startTestGateway({
    options: { getManagedModelCatalog: () => Promise.reject(new Error('读取云端媒体目录失败 (503)')) },
  })
  const answer = await request('/api/v2/vq/model-catalog')
  expect(answer.status).toBe(503)
  expect(await answer.json()).toMatchObject({
    error: 'CANVAS_MANAGED_MODEL_CATALOG_UNAVAILABLE',
    message: expect.stringMatching(/^当前无法读取 TANSY 云端模型目录。\n处理办法：/),
    retryable: true,
  })
})

test('the catalog is read once for all who ask, but never kept for another team or after a failure', async () => {
  const readings: ReturnType<typeof deferred<CanvasModelCatalog>>[] = []
  let activeTeamId = 'team-1'
  const read = createManagedModelCatalog({
    cloud: { getDuskmerePublicSession: async () => ({ activeTeamId, user: { id: 'u' } }) as PublicSession },
    fetchCanvasRuntimeModels() {
      const reading = deferred<CanvasModelCatalog>()
      readings.push(reading)
      return reading.promise
    },
  })
  const catalog = { llm: [], lipsync: [], image: [], video: [], audio: [], mediaTools: {} }
  const failing = [read(), read()]
  await expect.poll(() => readings.length).toBe(1)
  readings[0]?.reject(new Error('offline'))
  for (const reading of failing) await expect(reading).rejects.toThrow('offline')

  const again = read()
  await expect.poll(() => readings.length).toBe(2)
  readings[1]?.resolve(catalog)
  expect([await again, await read()]).toEqual([catalog, catalog])
  expect(readings).toHaveLength(2)

  activeTeamId = 'team-2'
  void read()
  await expect.poll(() => readings.length).toBe(3)
})

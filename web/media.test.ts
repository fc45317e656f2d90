import { deferred } from '@shared/async/waits'
import { CLOUD_IMAGE_MODEL } from '@shared/settings/cloud-lines'
import { waitFor } from '@tests/waits'
import { expect, test } from 'vitest'
import { extractImageUrl, isUsableImageRef, usableImageList } from './images/references'
import { withBackend } from './testing'

const GENERATE = '/api/desktop/tansy-image/generate'
const EDIT = '/api/desktop/tansy-image/edit'
const SPEAK = '/api/desktop/audio/generate'
const ASSETS = '/api/vq-web/assets'
const VOICES = '/api/vq-web/voices'
const A = 'assets/projects/p/a.webp'

test.each([
  [A, true],
  [`${A}?v=1`, true],
  ['data:image/png;base64,AAAA', true],
  ['/api/vq-web/media/a', true],
  ['/m/a', true],
  ['cloud-asset://p/m', true],
  ['cloud-asset://p/', false],
  ['C:/a.png', false],
  ['/tmp/a.png', false],
  ['a.png', false],
  ['assets/projects/p/a.txt', false],
  ['https://', false],
])('%s can be shown: %s', (image, isUsable) => {
  expect(isUsableImageRef(image)).toBe(isUsable)
})

test('an answer gives its picture as bytes or as an address, and a list of pictures only as a whole', () => {
  expect(extractImageUrl({ imageBase64: 'AAAA' })).toBe('data:image/png;base64,AAAA')
  expect(extractImageUrl({ imageBase64: 'AAAAA', previewUrl: '/m/a' })).toBe('/m/a')
  expect(extractImageUrl({ dataUrl: 'C:/a.png', images: ['x', ` ${A} `] })).toBe(A)
  expect(extractImageUrl({ url: 'javascript:alert(1)' })).toBe('')
  expect(usableImageList([' /m/a ', 'linear-gradient(red, blue)'])).toEqual(['/m/a'])
  expect(usableImageList(['/m/a', 'x'])).toBeUndefined()
})

const settings = { imageModel: ' line-2 ', modelSelectionMode: 'manual' } as const
const ORDER = { settings, prompt: '雨', projectId: 'p', characterId: 'c' }

test('the picture of a character comes as its whole list, with what the backend did not repeat', async () => {
  const { api, sent } = withBackend({
    [GENERATE]: { success: true, images: ['/m/old'], addedImages: [A], providerTrace: { referenceCount: 2 } },
    [ASSETS]: { success: true, images: ['/m/a', A] },
  })
  expect(await api.generateCharacterAssetImage?.(ORDER)).toEqual({
    success: true,
    images: ['/m/a', A],
    addedImages: [A],
    providerTrace: { referenceCount: 2 },
  })
  const body = { ...ORDER, model: 'line-2', forcedModelKey: 'line-2', targetType: 'character' }
  expect(sent.map(({ body }) => body)).toEqual([
    body,
    { ...body, action: 'syncGeneratedAssetImage', generated: expect.anything() },
  ])
  // That is how the writing line was chosen, and not this one.
  await api.generateImage?.({ ...ORDER, settings: { ...settings, modelSelectionMode: 'cloud-default' } })
  expect(sent.at(-1)?.body).toHaveProperty('forcedModelKey', 'line-2')
  await api.generateImage?.({ ...ORDER, settings: { ...settings, imageModel: CLOUD_IMAGE_MODEL } })
  expect(sent.at(-1)?.body).not.toHaveProperty('model')

  const unusable = withBackend({ [GENERATE]: { success: true, images: [] } })
  expect(await unusable.api.generatePropAssetImage?.(ORDER)).toMatchObject({
    error: 'Asset image sync returned invalid image lists',
  })
})

test('a retouch goes as a form, and as an action only where the gateway takes no form', async () => {
  const retouch = {
    ...ORDER,
    entityType: 'character' as const,
    entityId: 'c',
    imagePath: A,
    prompt: ' ',
    nineGridShotNumber: 3,
    imagePaths: [A, ' ', 'b'],
  }
  const answers = { [EDIT]: 415, [ASSETS]: { success: true, result: { dataUrl: '/m/new' } } }
  const { api, sent } = withBackend(answers)
  expect(await api.editGraphAssetImage?.(retouch)).toMatchObject({ success: true, result: { dataUrl: '/m/new' } })
  const [form, action] = sent.map(({ body }) => body)
  expect([...(form as FormData)].map((entry) => entry.join('='))).toEqual([
    'projectId=p',
    'entityType=character',
    'entityId=c',
    'nineGridShotNumber=3',
    'model=line-2',
    'forcedModelKey=line-2',
    `imagePath=${A}`,
    `imagePaths=${A}`,
    'imagePaths=b',
  ])
  expect(action).toMatchObject({ ...retouch, action: 'editGraphAssetImage' })

  const failing = withBackend({ ...answers, [EDIT]: 500 })
  expect(await failing.api.editGraphAssetImage?.(retouch)).toMatchObject({ success: false })
  expect(failing.sent).toHaveLength(1)
})

test('whoever loses the connection to an order is not told to order again', async () => {
  const lose = (): never => {
    throw new TypeError('Failed to fetch')
  }
  const { api } = withBackend(
    Object.defineProperties({}, { [GENERATE]: { get: lose }, [EDIT]: { get: lose }, [SPEAK]: { get: lose } }),
  )
  const answers = [
    await api.generateImage?.(ORDER),
    await api.generateCharacterAssetImage?.(ORDER),
    await api.editGraphAssetImage?.({ ...ORDER, entityType: 'character', entityId: 'c', imagePath: A }),
    await api.generateCharacterVoice?.({ ...ORDER, sampleText: '谁？' }),
  ]
  // What was made is stored already; only the word of it did not arrive.
  const untold = withBackend(Object.defineProperties({}, { [ASSETS]: { get: lose }, [VOICES]: { get: lose } }))
  answers.push(
    await untold.api.generateCharacterAssetImage?.(ORDER),
    await untold.api.generateCharacterVoice?.({ ...ORDER, sampleText: '谁？' }),
  )
  for (const answer of answers) expect(answer).toMatchObject({ error: expect.stringContaining('再决定是否重新生成') })
})

test('an order that finds the line busy can be sent again, and one whose picture was drawn cannot', async () => {
  const retouch = { ...ORDER, entityType: 'character' as const, entityId: 'c', imagePath: A }
  const { api } = withBackend({ [GENERATE]: 429, [EDIT]: 429 })
  for (const answer of [await api.generateCharacterAssetImage?.(ORDER), await api.editGraphAssetImage?.(retouch)])
    expect(answer).toMatchObject({ success: false, code: 'ORDER_STAYS_FREE' })
  expect(await withBackend({ [ASSETS]: 429 }).api.generateCharacterAssetImage?.(ORDER)).toEqual({
    success: false,
    error: 'HTTP 429',
  })
})

test('pictures leave connections for texts, keep the code of a refusal, and one that was stopped in the queue is never ordered', async () => {
  const { promise, resolve } = deferred<unknown>()
  const { api, sent } = withBackend({ [GENERATE]: promise, '/api/desktop/humanize': { result: { text: '雨' } } })
  const orders = ['1', '2', '3', '4', '5'].map((requestId) => api.generateSceneAssetImage?.({ ...ORDER, requestId }))
  await waitFor(() => expect(sent).toHaveLength(3))
  expect(await api.humanizeTextCloud?.({ text: '雨' } as never)).toMatchObject({ success: true })
  await api.cancelAiTask?.('5')
  expect(await orders[4]).toEqual({ success: false, error: '任务已停止' })
  const busy = { success: false, error: '线路忙', code: 'ORDER_STAYS_FREE' }
  resolve(busy)
  expect((await Promise.all(orders)).slice(0, 4)).toEqual(Array(4).fill(busy))
  expect(sent.filter(({ path }) => path === GENERATE)).toHaveLength(4)
})

test('pictures that the cloud made earlier are listed with what they show', async () => {
  const tasks = [{ id: 't1', finishedAt: '2026-01-02', result: { previewUrl: '/m/a' } }, { id: 't2' }]
  const { api, sent } = withBackend({ '/api/desktop/tansy-image/tasks': { tasks } })
  expect(await api.listCloudMediaHistory?.({ projectId: ' p ' })).toMatchObject({
    success: true,
    items: [{ id: 't1', completedAt: '2026-01-02', previewUrl: '/m/a', requestKind: null }],
  })
  expect(await api.listCloudMediaHistory?.({ projectId: '' })).toMatchObject({ success: false, items: [] })
  expect(await api.recoverWorkspaceImageTasks?.()).toMatchObject({ success: true, scanned: 0 })
  expect(sent).toHaveLength(1)
})

test('a new voice is the current one where there is no other, and a voice without a file is none', async () => {
  const [voice, broken] = [{ id: 'v', audioPath: 'a.wav' }, { id: 'w' }]
  const order = { projectId: 'p', characterId: 'c', sampleText: '谁？' }
  const { api, sent } = withBackend({ [VOICES]: { generatedVoiceReference: voice } })
  expect(await api.generateCharacterVoice?.(order)).toEqual({
    success: true,
    voiceReference: voice,
    generatedVoiceReference: voice,
    voiceReferenceHistory: [voice],
  })
  expect(sent[0]?.body).toMatchObject({ requestBody: { text_prompt: '谁？' } })

  const history = withBackend({ [VOICES]: { voiceReference: voice, voiceReferenceHistory: [broken, voice] } })
  expect(await history.api.generateCharacterVoice?.(order)).toMatchObject({ voiceReferenceHistory: [voice] })
  const lost = withBackend({ [VOICES]: { voiceReference: broken } })
  expect(await lost.api.generateCharacterVoice?.(order)).toEqual({
    success: false,
    error: 'Generated voice response is missing voiceReference',
  })
})

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import { expect, test } from 'vitest'
import { SCOPE } from '../canvas/backend/testing'
import { openCanvasPage } from './harness/canvas-page'
import { waitFor } from './waits'

const RESOURCES = join(process.cwd(), 'resources')
const PICTURE = await readFile(join(RESOURCES, 'character-templates/ct-02-02.webp'))
const IMAGE_OUTPUT = '/output/managed-image/one/result.webp'
const VIDEO_OUTPUT = '/output/managed-seedance/local/one/result.mp4'

const assetOf = (id: string, label: string, searchAliases: string[]): CanvasAssetReference => ({
  assetId: `asset-${id}`,
  kind: 'image',
  category: 'character',
  label,
  searchAliases,
  referenceUrl: `/api/vq/assets/asset-${id}`,
})
const ASSETS = [assetOf('1', '角色 · 林舟', ['linzhou', 'lz']), assetOf('2', '角色 · 许知意', ['xuzhiyi', 'xzy'])]

const model = (value: string, more: object) => ({ value, label: `示例 ${value}`, ...more })
const ANSWERS = {
  '/api/v2/vq/model-catalog': () => ({
    json: {
      success: true,
      modelsByType: {
        agent: [model('chat', {})],
        image: [
          model('image', { imageModes: [{ value: 'image-to-image', label: '图生图', allowedInputs: { image: 4 } }] }),
        ],
        video: [
          model('video', {
            videoModes: [
              { value: 'multimodal', label: '全素材', allowedInputs: { image: 9, audio: 3 } },
              { value: 'first-frame', label: '首帧', allowedInputs: { image: 1 } },
            ],
          }),
        ],
        audio: [model('audio', {})],
      },
    },
  }),
  '/api/v2/vq/managed-assets': () => ({ json: { assets: ASSETS } }),
  '/api/v2/vq/reference-local': () => ({
    json: { source: { rootPath: RESOURCES, relativePath: 'character-templates/ct-01-04.webp' } },
  }),
}

const storyboard = (...people: string[]) =>
  people
    .map((name, at) => `## 视频编号 0${at + 1}｜退潮\n- 人物：${name}\n- 总时长：5秒\n\n${name}沿着石埂走。`)
    .join('\n\n')

function importOf(text: string) {
  const { videos } = parseStoryboardVideos(text)
  const segments = videos.map(({ video, prompt }) => {
    const pictures = ASSETS.filter(({ label }) => prompt.includes(label.slice(5)))
    return { video, pictures, people: [], unclear: [] }
  })
  const source = { ...SCOPE, documentId: 'storyboard' }
  return { requestId: 'request', videos, source, episodeAssets: ASSETS, segments }
}

test('a storyboard becomes video cards, and an author makes a picture and a video of it', async () => {
  const { page, errors, requests, inject, save } = await openCanvasPage({
    ...ANSWERS,
    '/api/v2/proxy/image': () => ({ json: { success: true, url: IMAGE_OUTPUT } }),
    [IMAGE_OUTPUT]: () => ({ bytes: PICTURE, type: 'image/webp' }),
    '/api/v2/dreamina/multimodal2video': () => ({ json: { success: true, submitId: 'submitted' } }),
    '/api/v2/dreamina/image2video': () => ({ json: { success: true, submitId: 'submitted' } }),
    '/api/v2/dreamina/query_result': () => ({
      json: { success: true, status: 'success', outputs: [{ url: VIDEO_OUTPUT, mimeType: 'video/mp4' }] },
    }),
    '/api/v2/vq/video-readiness': () => ({ json: { status: 'ready' } }),
  })
  const cards = page.locator('[data-card]')
  await page.getByText('这一集还没有卡片').waitFor()
  expect(await inject(importOf(storyboard('林舟', '许知意', '林舟')))).toEqual({
    count: 3,
    assetCount: 2,
    warnings: [],
  })
  expect(await cards.count()).toBe(3)

  await page.getByRole('button', { name: '添加图片' }).click()
  const name = page.getByRole('textbox', { name: '卡片名称' })
  const prompt = page.getByRole('textbox', { name: '提示词' })
  await name.fill('定妆')
  await prompt.fill('林舟')
  for (const key of ['Control+z', 'Control+z']) await page.keyboard.press(key)
  expect([await name.inputValue(), await prompt.inputValue()]).toEqual(['定妆', ''])
  await prompt.fill('林舟提灯')
  await page.getByRole('searchbox', { name: '搜索素材' }).fill('lz')
  const found = page.locator('.media .entry')
  await waitFor(async () => expect(await found.allInnerTexts()).toEqual(['林舟']))
  await found.click()
  await page.getByRole('button', { name: '生成', exact: true }).click()
  await page.getByRole('button', { name: '在文件夹中显示' }).waitFor()

  await cards.filter({ hasText: '视频 1' }).locator('.open').click()
  await page.getByRole('tab', { name: '画布结果' }).click()
  await page.getByRole('searchbox', { name: '搜索素材' }).fill('')
  await found.filter({ hasText: '定妆' }).click()
  await page.getByRole('button', { name: '生成', exact: true }).click()
  // The file has arrived and cannot be played.
  await page.getByRole('button', { name: '重试接收' }).click()
  const isAskedAgain = () => requests.some(({ url }) => url.searchParams.get('retry') === '1')
  await waitFor(() => expect(isAskedAgain()).toBe(true))
  const bodyFor = (path: string) => requests.find(({ url }) => url.pathname === path)?.body
  expect(bodyFor('/api/v2/proxy/image')).toMatchObject({
    prompt: '林舟提灯\n\n@图片1：角色 · 林舟',
    images: ['tidewren-asset:asset-1'],
  })
  expect(bodyFor('/api/v2/dreamina/multimodal2video')).toMatchObject({
    images: ['tidewren-asset:asset-1', expect.stringMatching(/^\/library\/media\/project-1\/images\/vq-image-/)],
  })

  // The character sheet stands first, and is not what the film begins with.
  await page.getByLabel('模式').selectOption('首帧')
  await page.getByText('请点选一张图片作首帧').waitFor()
  await page.locator('.picture').last().click()
  await page.getByRole('button', { name: '生成', exact: true }).click()
  await waitFor(() =>
    expect(bodyFor('/api/v2/dreamina/image2video')).toMatchObject({ image: expect.stringContaining('/vq-image-') }),
  )

  // Once more, with another second segment: what has made something stays, what nobody touched makes room.
  expect(await inject(importOf(storyboard('林舟', '林舟和许知意')))).toMatchObject({ count: 2 })
  expect(await cards.locator('b').allInnerTexts()).toEqual(['视频 1 · 退潮', '视频 2 · 退潮', '定妆'])

  // What a card has made was paid for, so the card can be had back.
  await page.getByRole('button', { name: '移除', exact: true }).click()
  await page.getByRole('button', { name: '移除卡片' }).click()
  expect(await save()).toEqual({ saved: true })
  await page.reload()
  await page.getByText('已移除 1 张').click()
  await page.getByRole('button', { name: '放回' }).click()
  expect(await cards.locator('b').allInnerTexts()).toEqual(['视频 1 · 退潮', '视频 2 · 退潮', '定妆'])
  await page.getByRole('button', { name: '重试接收' }).waitFor()
  expect(errors).toEqual([])
})

test('each chapter has its own board, to which an edit and a late answer go even when another one is open', async () => {
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  let image = model('image', {})
  let assets = ASSETS
  const { page, backend, save, errors } = await openCanvasPage({
    ...ANSWERS,
    '/api/v2/vq/model-catalog': () => ({ json: { success: true, modelsByType: { image: [image], video: [] } } }),
    '/api/v2/vq/managed-assets': () => ({ json: { assets } }),
    '/api/v2/vq/prompt-assistant/optimize': async () => {
      await answered
      return { json: { success: true, result: '更好的提示词' } }
    },
  })
  const prompt = page.getByRole('textbox', { name: '提示词' })
  await page.getByRole('button', { name: '添加图片' }).click()
  await prompt.fill('夜里的码头')
  await page.getByRole('button', { name: '优化提示词' }).click()
  await prompt.fill('夜里的码头，下雨')

  // The author comes back to a canvas that has been open for days.
  await page.locator('.media .entry').first().click()
  image = model('newer', { pricing: { unit: 'call', amount: 2 } })
  assets = ASSETS.slice(1)
  await page.evaluate(`dispatchEvent(new Event('focus'))`)
  await page.getByText('每次 ¥2').waitFor()
  await page.getByText('图片1读取不到，可能已从项目里删除。').waitFor()

  const second = { scope: { ...SCOPE, chapterId: 'chapter-2' }, chapterTitle: '第二集' }
  await backend.open(second)
  await page.getByText('第二集').waitFor()
  await page.getByText('这一集还没有卡片').waitFor()
  answer()
  const cardOf = async () => (await backend.boardOf()).content.cards[0]
  await backend.open()
  await waitFor(async () => {
    expect(await save()).toEqual({ saved: true })
    expect(await cardOf()).toMatchObject({ prompt: '更好的提示词', promptBefore: '夜里的码头，下雨' })
  })
  await page.locator('[data-card] .open').click()
  await page.getByRole('button', { name: '换回原文' }).click()
  expect(await prompt.inputValue()).toBe('夜里的码头，下雨')
  await page.getByRole('button', { name: '换回优化稿' }).click()
  expect(await prompt.inputValue()).toBe('更好的提示词')

  // The host has everything saved before it opens a board in another mode.
  expect(await save()).toEqual({ saved: true })
  await backend.open({ mode: 'readonly' })
  await page.getByText('只读').waitFor()
  expect(await page.getByRole('button', { name: /生成|添加|移除|优化/ }).count()).toBe(0)

  await backend.stop()
  await page.getByText('画布没有回应').waitFor()
  expect(await save()).toEqual({ saved: true })
  expect(errors).toEqual([])
})

test('a canvas that closes keeps what the assistant has answered by then, and the question that nobody has sent', async () => {
  const said = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`
  let isUnfinished = false
  const { page, backend, start, save, errors } = await openCanvasPage({
    ...ANSWERS,
    '/api/v2/vq/agent/llm': () => ({
      bytes: Buffer.from(said('先拍') + said('码头的雨')),
      type: 'text/event-stream',
      isUnfinished,
    }),
  })
  const question = page.getByRole('textbox', { name: '向助手提问' })
  await page.getByRole('tab', { name: '助手' }).click()
  await question.fill('先画哪里？')
  await question.press('Enter')
  for (const name of ['清空对话', '恢复对话', '清空对话']) await page.getByRole('button', { name }).click()
  isUnfinished = true
  await question.fill('这一集先做哪一段？')
  await question.press('Enter')
  await page.getByText('先拍码头的雨').waitFor()
  await question.fill('配音呢？')
  expect(await save()).toEqual({ saved: true })
  await backend.stop()

  const { content } = await (await start()).boardOf()
  expect(content).toMatchObject({
    chat: [
      { role: 'user', content: '这一集先做哪一段？' },
      { role: 'assistant', content: '先拍码头的雨', isUnfinished: true },
    ],
    draft: '配音呢？',
  })
  expect(errors).toEqual([])
})

test('endless punctuation of a lost model or from the clipboard does not hold the canvas up', async () => {
  const { page, inject } = await openCanvasPage(ANSWERS)
  const marks = '。'.repeat(20_000)
  const prompt = page.getByRole('textbox', { name: '提示词' })
  await page.getByText('这一集还没有卡片').waitFor()
  await page.getByRole('button', { name: '添加图片' }).click()
  await prompt.focus()
  await page.keyboard.insertText(marks)
  await inject(importOf(`${storyboard('林舟')}${marks}`))
  await page.locator('[data-card] .open').filter({ hasText: '视频 1' }).click()
  await waitFor(async () => expect(await prompt.inputValue()).toContain(`沿着石埂走。${marks}`))
})

test('an open canvas shows the pictures that the project has by now, and each number in a prompt keeps its meaning', async () => {
  let pictures = ASSETS
  const text = storyboard('林舟和许知意')
  let { videos } = parseStoryboardVideos(text)
  const winter = assetOf('3', '角色外观 · 林舟', [])
  const look = { characterId: 'xu', characterName: '许知意', appearanceName: '', role: 'unassigned' }
  const xu = { ...ASSETS[1], characterAppearances: [look] }
  let voiceId = 'deep'
  const voice = () => ({ ...assetOf(voiceId, '角色声音 · 许知意', []), kind: 'audio', graphEntityIds: ['xu'] })
  let made = 0
  const { page, backend, requests, inject, save, errors } = await openCanvasPage(
    {
      ...ANSWERS,
      '/api/v2/vq/managed-assets': () => ({ json: { assets: [ASSETS[0], xu, winter, voice()] } }),
      '/api/v2/vq/storyboard-context': () => ({
        json: { videos, segments: [{ video: 1, pictures, people: [], unclear: [] }] },
      }),
      '/api/v2/dreamina/multimodal2video': () => ({ json: { success: true, submitId: `made-${++made}` } }),
      '/api/v2/dreamina/query_result': ({ url }) => {
        const path = VIDEO_OUTPUT.replace('result', url.searchParams.get('submitId') ?? '')
        return { json: { success: true, status: 'success', outputs: [{ url: path, mimeType: 'video/mp4' }] } }
      },
      '/api/v2/vq/video-readiness': () => ({ json: { status: 'ready' } }),
    },
    { isTeamProject: true },
  )
  await page.getByText('这一集还没有卡片').waitFor()
  await inject(importOf(text))
  await page.getByText('画布只保存在这台电脑上').waitFor()
  await page.locator('[data-card] .open').click()
  const prompt = page.getByRole('textbox', { name: '提示词' })
  await prompt.fill('@图片1 把灯递给 @图片2')

  // Another face of 林舟 was chosen in the studio a moment ago.
  pictures = [winter, ASSETS[1]!]
  const results = page.getByRole('button', { name: /^第 \d 次结果$/ })
  await page.getByRole('button', { name: '生成', exact: true }).click()
  await page.getByRole('button', { name: '重试接收' }).waitFor()
  const order = () => requests.findLast(({ url }) => url.pathname === '/api/v2/dreamina/multimodal2video')?.body
  expect(order()).toMatchObject({
    prompt: '@图片1 把灯递给 @图片2',
    images: ['tidewren-asset:asset-3', 'tidewren-asset:asset-2'],
  })
  expect(await page.getByText('画布只保存在这台电脑上').count()).toBe(0)

  // The clip shows the former face until the project has that one again.
  const isOfFormerMedia = page.locator('[data-card]').getByText('图片或声音换过，视频还是原来的')
  async function finds(state: 'visible' | 'detached'): Promise<void> {
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
    await isOfFormerMedia.waitFor({ state })
  }
  for (const face of [ASSETS[0]!, winter]) {
    pictures = [face, ASSETS[1]!]
    await finds(face === winter ? 'detached' : 'visible')
  }
  // So it is with a voice.
  for (voiceId of ['high', 'deep']) await finds(voiceId === 'deep' ? 'detached' : 'visible')

  await page.getByRole('button', { name: '移除图片1' }).click()
  expect(await prompt.inputValue()).toBe('林舟 把灯递给 @图片1')
  await page.getByRole('button', { name: '生成', exact: true }).click()
  await waitFor(async () => expect(await results.count()).toBe(2))
  await results.last().click()
  await page.getByRole('button', { name: '添加图片' }).click()
  await page.locator('[data-card] .open').first().click()
  expect(await results.last().getAttribute('aria-pressed')).toBe('true')

  // The segment was corrected in the studio: what was filmed stays, and nobody pays for it unseen.
  ;({ videos } = parseStoryboardVideos(text.replace('沿着石埂走', '停在石埂上')))
  await page.getByRole('button', { name: '生成', exact: true }).click()
  await page.getByText('这个镜头刚刚有变化，还没有开始生成。').waitFor()
  expect(made).toBe(2)
  await page.getByRole('button', { name: '生成', exact: true }).click()
  await waitFor(() => expect(order()).toMatchObject({ prompt: expect.stringContaining('停在石埂上') }))
  expect(await save()).toEqual({ saved: true })
  expect((await backend.boardOf()).content.cards).toMatchObject([
    { preferred: { url: expect.stringContaining('made-1') }, segment: { isReplaced: true } },
    { prompt: expect.stringContaining('停在石埂上') },
    { kind: 'image', ratio: '9:16' },
  ])
  expect(errors).toEqual([])
})

test('each episode has its own conversation, and a question without an answer stands in its field again', async () => {
  const said = (content: string, finish_reason?: string) =>
    `data: ${JSON.stringify({ choices: [{ delta: { content }, finish_reason }] })}\n\n`
  let answerFirst = () => {}
  const first = new Promise<void>((resolve) => (answerFirst = resolve))
  const { page, backend, errors } = await openCanvasPage({
    ...ANSWERS,
    '/api/v2/vq/agent/llm': async ({ body }) => {
      const asked = JSON.stringify(body)
      if (asked.includes('第一问')) await first
      if (asked.includes('坏问题')) return { status: 500, json: { success: false, error: '模型坏了' } }
      const cut = asked.includes('长问题') ? 'length' : 'stop'
      return {
        bytes: Buffer.from(said('答：') + said(asked.includes('第一问') ? '其一' : '其二', cut)),
        type: 'text/event-stream',
      }
    },
  })
  const question = page.getByRole('textbox', { name: '向助手提问' })
  const ask = async (text: string) => {
    await question.fill(text)
    await question.press('Enter')
  }
  await page.getByRole('tab', { name: '助手' }).click()
  await ask('第一问')
  await page.getByText('正在想…').waitFor()
  await backend.open({ scope: { ...SCOPE, chapterId: 'chapter-2' }, chapterTitle: '第二集' })
  await page.getByText('第二集').waitFor()
  await ask('长问题')
  await page.getByText('没有答完：回答达到了长度上限').waitFor()
  await ask('坏问题')
  await page.getByRole('alert').filter({ hasNotText: '没有答完' }).waitFor()
  expect(await question.inputValue()).toBe('坏问题')
  expect(await page.locator('.log .user').allInnerTexts()).toEqual(['长问题'])

  answerFirst()
  await backend.open()
  await page.getByText('答：其一').waitFor()
  expect(await page.locator('.log .user').allInnerTexts()).toEqual(['第一问'])
  expect(errors).toEqual([])
})

test('a card is ordered with the model and at the price that it shows', async () => {
  const priced = (value: string, amount: string) => model(value, { pricing: { unit: 'call', amount } })
  let image = priced('usual', '0.5')
  const { page, requests } = await openCanvasPage({
    ...ANSWERS,
    '/api/v2/vq/model-catalog': () => ({ json: { success: true, modelsByType: { image: [image], video: [] } } }),
  })
  const ordered = () => requests.flatMap(({ url, body }) => (url.pathname === '/api/v2/proxy/image' ? [body] : []))
  const generate = page.getByRole('button', { name: '生成', exact: true })
  await page.getByRole('button', { name: '添加图片' }).click()
  await page.getByRole('textbox', { name: '提示词' }).fill('夜里的码头')
  await page.getByText('每次 ¥0.5').waitFor()

  image = priced('dear', '8')
  await generate.click()
  await page.getByText('还没有开始生成').waitFor()
  await page.getByText('每次 ¥8').waitFor()
  expect(ordered()).toEqual([])
  await generate.click()
  await expect.poll(ordered).toMatchObject([{ model: 'dear' }])
})

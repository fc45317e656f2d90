import { WRITING_LINES } from '@local-cloud/routes/models'
import { asRecord, type UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import type { StoryboardComposite } from '../options'
import { startTestGateway, TEST_SCOPE, type TestGatewayOptions } from '../testing'
import { readImprovedPrompt } from './prompt-assistant'
import {
  normalizeTidewrenCharacterDNA,
  normalizeTidewrenScripts,
  normalizeTidewrenStoryboardReferences,
} from './readers'
import { extractWritingText } from './writing'

const WRITING = '/api/desktop/writing/llm'
const PICTURE = `data:image/png;base64,${Buffer.from('89504e470d0a1a0a', 'hex').toString('base64')}`
const PAINTER = 'desktop-line:local::brush'

async function startFeatures(options: TestGatewayOptions['options'] = {}) {
  const setup = await startTestGateway({ options })
  setup.catalog.image = [{ value: PAINTER, label: '画笔', image: { isDefault: true } }] as never
  async function ask(path: string, body: object): Promise<UnknownRecord> {
    const answer = await setup.post(`/api/v2/vq/${path}`, { projectId: TEST_SCOPE.projectId, ...body })
    return { status: answer.status, ...asRecord(await answer.json()) }
  }
  return { ...setup, ask }
}

test('a story becomes scenes, and the scenes one sheet in the library', async () => {
  const sheets: StoryboardComposite[] = []
  const { cloud, ask, diagnostics } = await startFeatures({
    async persistTidewrenStoryboardComposite(sheet) {
      sheets.push(sheet)
      if (sheets.length > 1) throw new Error('磁盘已满')
      return { imageUrl: '/library/media/sheet.png' }
    },
  })
  const characters = [{ name: '林晚' }]
  const references = [{ title: '渡口', imageUrl: PICTURE }]

  const { result: story } = await ask('storyboard/brainstorm', { genre: '悬疑', characters, references })
  expect(story).toContain('渡口')
  const [asked] = cloud.requestsTo(WRITING)
  expect(asked?.prompt).toContain('- @林晚: 请根据故事需要补充视觉特征\n参考素材：\n- 图片1：渡口（Reference）\n')
  expect(asked?.body.requestBody).toMatchObject({
    model: WRITING_LINES.chat,
    max_tokens: 8192,
    messages: [{ content: [{ type: 'text' }, { type: 'image_url', image_url: { url: PICTURE, detail: 'auto' } }] }],
  })

  const optimized = await ask('storyboard/optimize', { story, characters: ['林晚', '船夫'] })
  expect(cloud.requestsTo(WRITING)[1]?.prompt).toContain('指定角色：@林晚、@船夫\n')
  const { result } = await ask('storyboard/scripts', { story: optimized.result, characters, sceneCount: 4 })
  expect(result).toMatchObject({ styleAnchor: expect.any(String), characterDNA: { 林晚: expect.any(String) } })

  const drawn = await ask('storyboard/composite', { ...asRecord(result), references })
  expect(drawn.result).toEqual({
    imageUrl: '/library/media/sheet.png',
    imageModel: PAINTER,
    layout: '2x2',
    sceneCount: 4,
  })
  expect(sheets[0]).toMatchObject({ projectId: TEST_SCOPE.projectId, extension: 'png', imageModel: PAINTER })
  const [order] = cloud.requestsTo('/api/desktop/tansy-image')
  expect(order?.body).toMatchObject({ model: PAINTER, requestKind: 'tidewren-storyboard', imageDataUrls: [PICTURE] })
  expect(order?.body.prompt).toMatch(
    /strict 2x2 grid with 4 equal-size panels.*\nPanel 4: .*\nReturn a single image only\.$/s,
  )

  expect((await ask('storyboard/composite', asRecord(result))).result).toMatchObject({
    imageUrl: expect.stringMatching(/^data:image\/png;base64,/),
  })
  expect(diagnostics.at(-1)).toBe('storyboard sheet: 磁盘已满')
})

test('a prompt is improved, and the chat gets a picture', async () => {
  const { cloud, ask, post } = await startFeatures()
  const { result } = await ask('prompt-assistant/optimize', { prompt: '@林晚 登船，参照图片1', kind: 'video' })
  expect(result).toMatch(/^@林晚 登船，参照图片1\n/)
  expect(cloud.requestsTo(WRITING)[0]?.prompt).toContain('视频模型')
  const short = '外套换成红色风衣'
  cloud.fault({ path: WRITING, status: 200, body: { choices: [{ message: { content: short } }] } })
  expect((await ask('prompt-assistant/optimize', { prompt: '换成红衣服' })).result).toBe(short)

  const draw = (body: object) => post('/api/v2/vq/agent/image', body)
  const requestBody = { prompt: '渡口', image: PICTURE, size: ' ' }
  expect(await (await draw({ model: 'flux', requestBody })).json()).toMatchObject({
    created: expect.any(Number),
    data: [{ b64_json: expect.any(String) }],
    model: PAINTER,
  })
  const [order] = cloud.requestsTo('/api/desktop/tansy-image')
  expect(order?.body).toMatchObject({ quality: 'high', imageDataUrls: [PICTURE] })
  const refused = await draw({ model: 'flux', requestBody: { images: [], image: PICTURE } })
  expect([refused.status, await refused.json()]).toMatchObject([400, { code: 'CANVAS_AGENT_IMAGE_REQUEST_INVALID' }])
})

test.each<[path: string, body: object, reply: object | undefined, status: number, code: string]>([
  ['storyboard/constructor', {}, undefined, 400, 'CANVAS_TIDEWREN_FEATURE_INPUT_INVALID'],
  ['storyboard/optimize', { projectId: 'other', story: '雨' }, undefined, 400, 'CANVAS_TIDEWREN_FEATURE_INPUT_INVALID'],
  ['storyboard/scripts', { story: '雨', sceneCount: 11 }, undefined, 400, 'CANVAS_TIDEWREN_FEATURE_INPUT_INVALID'],
  [
    'prompt-assistant/optimize',
    { prompt: '雨' },
    { body: { message: '空' } },
    400,
    'CANVAS_TIDEWREN_FEATURE_INPUT_INVALID',
  ],
  ['prompt-assistant/optimize', { prompt: '雨' }, { status: 402, body: '余额不足' }, 402, 'INSUFFICIENT_BALANCE'],
  [
    'prompt-assistant/optimize',
    { prompt: '雨' },
    { body: { choices: [{ message: { content: '抱歉，我无法协助生成这类内容。' } }] } },
    502,
    'CANVAS_TIDEWREN_FEATURE_FAILED',
  ],
  [
    'prompt-assistant/optimize',
    { prompt: '雨' },
    { body: { choices: [{ message: { content: '雨夜，渡口，' }, finish_reason: 'length' }] } },
    502,
    'CANVAS_TIDEWREN_FEATURE_FAILED',
  ],
  [
    'prompt-assistant/optimize',
    { prompt: '雨' },
    { body: { choices: [{ message: { content: '请提供需要改写的提示词原文，我来为您优化。' } }] } },
    502,
    'CANVAS_TIDEWREN_FEATURE_FAILED',
  ],
  [
    'storyboard/optimize',
    { story: '雨' },
    { body: { choices: [{ message: { content: '林舟登船，雨越下越大。\n（篇幅所限，请回复“继续”）' } }] } },
    502,
    'CANVAS_TIDEWREN_FEATURE_FAILED',
  ],
  [
    'prompt-assistant/optimize',
    { prompt: '雨' },
    { status: 500, body: '<html>' },
    502,
    'CANVAS_TIDEWREN_FEATURE_FAILED',
  ],
])('%s with %j fails, the cloud saying %j', async (path, body, reply, status, code) => {
  const { cloud, ask } = await startFeatures()
  if (reply) cloud.fault({ path: WRITING, status: 200, ...reply })
  expect(await ask(path, body)).toMatchObject({ status, success: false, code })
  expect(cloud.requestsTo(WRITING)).toHaveLength(reply ? 1 : 0)
})

test('what models and the canvas send is read leniently where nothing is lost', () => {
  const scene = { sceneNumber: 7, description: '雨', cameraAngle: '中景', lighting: '冷', mood: '静' }
  expect(normalizeTidewrenScripts([scene, scene], 2)).toMatchObject([
    { sceneNumber: 1, cameraMovement: '静止' },
    { sceneNumber: 2 },
  ])
  expect(() => normalizeTidewrenScripts({ scenes: [scene] }, 2)).toThrow('TIDEWREN_STORYBOARD_SCENE_COUNT_INVALID')
  expect(() => normalizeTidewrenScripts({ scripts: [{ ...scene, mood: ' ' }] })).toThrow(
    'TIDEWREN_STORYBOARD_MOOD_REQUIRED',
  )

  const references = (...list: unknown[]) => normalizeTidewrenStoryboardReferences(list)
  expect(references({ imageUrl: 'a' })).toEqual([{ name: '参考素材', category: 'Reference', url: 'a' }])
  expect(() => references(...Array(13).fill({ url: 'a' }))).toThrow('REFERENCES_INVALID')
  expect(() => references({ url: `data:${'a'.repeat(4000)}` })).toThrow('REFERENCE_URL_TOO_LONG')

  const looks = Object.fromEntries(Array.from({ length: 25 }, (_, index) => [`角色${index}`, '青衫']))
  expect(Object.keys(normalizeTidewrenCharacterDNA(looks))).toHaveLength(20)
  expect(() => normalizeTidewrenCharacterDNA([])).toThrow('CHARACTER_DNA_INVALID')
})

test.each([
  [{ choices: [{ message: { content: ' 雨 ' } }] }, '雨'],
  [{ output: [{ type: 'reasoning' }, { content: [{ type: 'output_text', text: '雨' }, { text: '雪' }] }] }, '雨\n雪'],
  [{ message: '雨' }, ''],
])('the text of %j is %j', (answer, text) => {
  expect(extractWritingText(answer)).toBe(text)
})

const IMPROVED = '渡口，雨夜。@林舟 在船头缓缓回头。\n光线：左侧油灯，暖黄。'
test.each([
  `好的，改写如下：\n\`\`\`text\n${IMPROVED}\n\`\`\`\n\n说明：补上了动作、镜头和光线，原文里 @林舟 这样的名字都没有改动，可以直接交给视频模型。`,
  `好的，以下是改写后的提示词：\n\n${IMPROVED}`,
  `**视频提示词：**\n${IMPROVED}\n\n（说明：保留了@林舟的名字。）`,
  `Here is the improved prompt:\n${IMPROVED}`,
  `${IMPROVED}\n\n说明：增加了镜头运动和光影描述。`,
  `${IMPROVED}\n\n---\n如果你愿意，我还可以提供英文版本。`,
  JSON.stringify({ prompt: IMPROVED }),
])('a card gets the new prompt alone out of %j', (reply) => {
  expect(readImprovedPrompt(reply, '@林舟 回头')).toBe(IMPROVED)
})

test('an improved prompt keeps what the author had written so', () => {
  const own = '提示词：三个字浮在水面\n说明：原文照录'
  expect(readImprovedPrompt(own, own)).toBe(own)
  for (const scene of [
    '林舟盯着屏幕，上面跳出一行提示词：“请输入口令”',
    '画面中央的提示词窗口写着：欢迎回来。林舟回头。',
    '林舟回头：\n“如果你愿意，告诉我。”',
  ])
    expect(readImprovedPrompt(scene, '林舟看屏幕')).toBe(scene)
})

test('scenes are read out of a list in a fence, with the names that the model gave', async () => {
  const { cloud, ask } = await startFeatures()
  const scene = { scene_number: '7', description: '雨', camera_angle: '中景', lighting: '冷', mood: '静' }
  const reply = `分镜如下：\n\`\`\`json\n${JSON.stringify([scene, scene])}\n\`\`\``
  cloud.fault({ path: WRITING, status: 200, body: { choices: [{ message: { content: reply } }] } })
  expect((await ask('storyboard/scripts', { story: '雨', sceneCount: 2 })).result).toMatchObject({
    scenes: [{ sceneNumber: 1, cameraAngle: '中景' }, { sceneNumber: 2 }],
  })
})

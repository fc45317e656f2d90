import { createServer } from 'node:http'
import { listen } from '@local-cloud/listen'
import { createCodingAgent } from '@main/coding-agent/service'
import { writeFakeCodex } from '@main/coding-agent/testing'
import { asRecord, type UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test } from 'vitest'
import { startTestGateway } from '../testing'

const PLAN = '/api/v2/vq/codex/plan'
const ASKED = { prompt: '把渡口画出来', systemPrompt: '画布说明' }
const PNG = Buffer.from('89504e470d0a1a0a', 'hex')
const dataUrl = (bytes: Buffer, type = 'image/png') => `data:${type};base64,${bytes.toString('base64')}`

/** A canvas backend that serves one picture to whoever has the token. */
async function serveCanvasMedia(): Promise<string> {
  const server = createServer((request, response) => {
    const isKnown = request.headers['x-vq-canvas-token'] === 'plum' && request.url === '/output/a.png'
    response.writeHead(isKnown ? 200 : 403, { 'content-type': 'image/jpeg' }).end(PNG)
  })
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${await listen(server, 0)}`
}

const answerOf = async (answer: Response): Promise<UnknownRecord> => ({
  status: answer.status,
  ...asRecord(await answer.json()),
})

test('a plan is made with a skill and pictures, and asked for again when its arguments cannot be read', async () => {
  const origin = await serveCanvasMedia()
  /** Each run answers with what it was given; the arguments of the first are cut off. */
  const agent = writeFakeCodex(`
    const { readFileSync } = require('node:fs')
    const system = readFileSync(process.env.CODEX_HOME + '/../system-instructions.md', 'utf8')
    const isRepair = system.includes('重新输出')
    const images = args.filter((argument) => argument.startsWith('--image='))
    const argsJson = JSON.stringify({ images: images.length, told: system.includes('每段以潮声收尾'), prompt })
    const actions = [{ type: ' draw ', argsJson: isRepair ? argsJson : '{', as: ' ' }]
    const text = JSON.stringify({ status: 'ready', requiresConfirmation: 'true', actions })
    say({ type: 'item.completed', item: { type: 'agent_message', text } })
    say({ type: 'turn.completed' })`)
  let runs = 0
  const setup = await startTestGateway({
    options: {
      getRequestOrigins: () => [origin],
      async runManagedCodexTask(task) {
        runs++
        return codingAgent.runManagedCodexTask(task)
      },
    },
  })
  const codingAgent = createCodingAgent({
    userDataDir: setup.directory,
    env: { VQ_CODEX_CLI_PATH: agent },
    cloud: setup.client,
    log: { logAiStreamLifecycle() {} },
  })
  onTestFinished(codingAgent.stop)
  await setup.cloud.skills.publish({
    skillId: 'tide',
    files: { 'SKILL.md': '---\nversion: 2.1.0\n---\n每段以潮声收尾。' },
  })

  const answer = await setup.post(
    PLAN,
    { ...ASKED, skillId: 'cloud:tide', imageUrls: [dataUrl(PNG), '/output/a.png'] },
    { 'x-vq-canvas-origin': origin, 'x-vq-canvas-source-token': 'plum' },
  )
  const { text, ...rest } = await answerOf(answer)
  expect(rest).toMatchObject({ status: 200, success: true, selectedSkill: { id: 'tide', version: '2.1.0' } })
  expect(rest.modelLabel).toContain('GPT-5.6 sol')
  expect(JSON.parse(String(text))).toEqual({
    status: 'ready',
    reply: '',
    requiresConfirmation: false,
    question: '',
    options: [],
    actions: [{ type: 'draw', args: { images: 2, told: true, prompt: ASKED.prompt } }],
  })
  expect(runs).toBe(2)
})

test.each<[body: object, status: number, diagnostic: string, headers?: Record<string, string>]>([
  [{ prompt: ' ' }, 400, 'PROMPT_INVALID'],
  [{ skillId: 'cloud:../x' }, 400, 'SKILL_ID_INVALID'],
  [{ modelId: 'gpt-2' }, 400, 'MODEL_ID_INVALID'],
  [{ imageUrls: [dataUrl(PNG), ' '] }, 400, 'IMAGE_SOURCE_INVALID'],
  [{ imageUrls: Array(11).fill(dataUrl(PNG)) }, 400, 'TOO_MANY_IMAGES'],
  [{ imageUrls: [dataUrl(Buffer.from('GIF89a'), 'image/gif')] }, 400, 'IMAGE_MIME_REJECTED'],
  [{ imageUrls: ['/output/a.png'] }, 400, 'LOCAL_SOURCE_TOKEN_REQUIRED', { 'x-vq-canvas-source-token': '' }],
  [{ imageUrls: ['/output/..%2f..%2fapi'] }, 400, 'IMAGE_NOT_MANAGED'],
  [{ imageUrls: ['http://127.0.0.1:1/output/a.png'] }, 400, 'IMAGE_NOT_MANAGED'],
  [{ imageUrls: ['/output/missing.png'] }, 502, 'LOCAL_IMAGE_HTTP_403'],
  [{ skillId: `vq-cloud-${'a'.repeat(48)}` }, 409, 'SKILL_NOT_AVAILABLE'],
  [{ skillId: 'revoked' }, 409, 'SKILL_NOT_AVAILABLE'],
  [{}, 502, 'OUTPUT_INVALID_JSON'],
])('a plan for %j fails with %i', async (body, status, diagnostic, headers) => {
  const origin = await serveCanvasMedia()
  const { post, diagnostics } = await startTestGateway({
    options: { getRequestOrigins: () => [origin], runManagedCodexTask: async () => ({ finalText: '好的' }) },
  })
  const sent = { 'x-vq-canvas-origin': origin, 'x-vq-canvas-source-token': 'plum', ...headers }
  const answer = await answerOf(await post(PLAN, { ...ASKED, ...body }, sent))
  expect(answer).toMatchObject({ status, success: false, message: expect.stringContaining('处理办法：') })
  expect(diagnostics).toEqual([`managed codex plan: MANAGED_CODEX_${diagnostic}`])
})

test('the canvas is told which models plan', async () => {
  const { cloud, request } = await startTestGateway()
  const status = async () => answerOf(await request('/api/v2/vq/codex/status'))
  expect(await status()).toMatchObject({
    available: true,
    models: [{ id: 'gpt-5.6-sol' }, { id: 'gpt-5.4' }],
    defaultModelId: 'gpt-5.6-sol',
    maxImages: 10,
  })
  cloud.models.llm = []
  expect(await status()).toMatchObject({ status: 200, available: false, reason: expect.stringContaining('视觉模型') })
})

test('skills of the cloud are listed and read, and offline they are only listed', async () => {
  const { cloud, request, post } = await startTestGateway({
    options: {
      listUnifiedCanvasSkills: async () => [{ id: 'builtin:board' }],
      runManagedCodexTask: async () => ({ finalText: '{}' }),
    },
  })
  for (const { skillId } of await cloud.skills.list()) await cloud.skills.withdraw(skillId)
  await cloud.skills.publish({ skillId: 'tide', files: { 'SKILL.md': '---\nversion: 2.1.0\n---\n每段以潮声收尾。' } })
  const skills = async (path: string) => (await answerOf(await request(path))).skills
  const [listed] = (await skills('/api/v2/vq/skills')) as UnknownRecord[]
  expect(listed).toMatchObject({ skillRef: 'cloud:tide', version: '2.1.0', available: true, reason: '', fileCount: 1 })
  expect(await skills('/api/v2/vq/codex/skills')).toEqual([{ id: 'builtin:board' }])

  const read = async (skillRef: unknown, profile: string) =>
    answerOf(await post('/api/v2/vq/skills/instructions', { skillRef, profile }))
  const skill = { status: 200, id: 'cloud:tide', version: '2.1.0', instructions: expect.stringContaining('潮声') }
  expect(await read('cloud:tide', 'canvas-chat')).toMatchObject(skill)
  expect(await read('tide', 'canvas-chat')).toMatchObject({ status: 409, error: expect.stringContaining('云技能授权') })
  const plan = await answerOf(await post(PLAN, { ...ASKED, skillId: listed?.slug }))
  expect(plan.selectedSkill).toMatchObject({ id: 'tide' })

  cloud.fault({ path: '/api/desktop/skills', status: 503 })
  expect(await skills('/api/v2/vq/skills')).toMatchObject([{ available: false, reason: '云端暂不可用，请联网后重试' }])
})

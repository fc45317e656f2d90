import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { performAiRequest } from '@main/support/plain-request'
import { normalizeSettings } from '@shared/ai/settings'
import { AI_TASK_KINDS } from '@shared/ai/task-kinds'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { getStructuredTaskSchema } from '../tasks/task-schemas'
import { createModelCalls } from './kit'
import { createTsGeminiInstructionFetch } from './line-adapters'
import { buildModelsUrlCandidates, fetchModelsOpenAiCompatible } from './model-lists'
import { createReasoningInterceptedFetch } from './reasoning-fetch'
import { toStrictJsonSchema } from './strict-schema'

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

describe('between the kit and the line', () => {
  it('lifts reasoning out of a stream that arrives byte by byte, and leaves all else', async () => {
    const event = (delta: object) => `data: ${JSON.stringify({ choices: [{ delta }] })}`
    const sent = `${event({ reasoning_content: '甲', reasoning: '留' })}\r\n\r\n: 注释\n${event({ reasoning_content: '', reasoning: '乙' })}\n\ndata: {"reasoning\n\ndata: [DONE]`
    const body = ReadableStream.from([...Buffer.from(sent)].map((byte) => Uint8Array.of(byte)))
    const heard: string[] = []
    const line = async () => new Response(body, { headers: { 'content-type': 'text/event-stream' } })

    const response = await createReasoningInterceptedFetch((delta) => heard.push(delta), line)('')

    expect(await response.text()).toBe(
      `${event({ reasoning: '留' })}\n\n: 注释\n${event({ reasoning_content: '' })}\n\ndata: {"reasoning\n\ndata: [DONE]`,
    )
    expect(heard).toEqual(['甲', '乙'])
  })

  it.each([
    ['openai-compatible:tokenshop::GEMINI-4-NEON', ['system', 'user', 'user']],
    ['openai-compatible:tokenshop::gemini-4-neon-2', ['system', 'user']],
  ])('repeats the instructions at most once for %s', async (model, roles) => {
    const echo = createTsGeminiInstructionFetch(async (_, init) => new Response(init?.body))
    const send = async (body: string) => (await echo('/v1/chat/completions', { body })).text()
    const messages = [
      { role: 'system', content: '规则' },
      { role: 'user', content: '任务' },
    ]

    const twice = JSON.parse(await send(await send(JSON.stringify({ model, messages }))))

    expect(twice.messages).toMatchObject(roles.map((role) => ({ role })))
    expect(twice.messages.at(-1).content).toBe('任务')
  })

  it('can send every task schema in strict form', () => {
    const schemas = AI_TASK_KINDS.flatMap((kind) => getStructuredTaskSchema(kind) ?? [])
    expect(schemas.length).toBeGreaterThan(0)
    for (const schema of schemas) expect(toStrictJsonSchema(schema)).toMatchObject({ additionalProperties: false })
  })

  it.each([
    ['custom', '/chat/completions', '"thinking":{"type":"enabled"}'],
    ['anthropic', '/messages', '"cache_control":{"type":"ephemeral"}'],
  ])('speaks to a %s endpoint directly, with no key but its own', async (provider, path, mark) => {
    vi.stubEnv('OPENAI_API_KEY', 'of-the-environment')
    onTestFinished(() => void vi.unstubAllEnvs())
    let received = ''
    const baseUrl = await serve(async (request, response) => {
      received = [request.url, request.rawHeaders, Buffer.concat(await request.toArray())].join('\n')
      response.writeHead(400).end()
    })
    const settings = { ...normalizeSettings({ model: 'deepseek-v4-pro' }, baseUrl), provider }

    await expect(
      createModelCalls(vi.fn()).aiGenerateText(settings, { system: '规则', user: '任务' }, 10),
    ).rejects.toThrow()

    expect(received.split('\n')).toEqual([
      path,
      expect.not.stringContaining('of-the-environment'),
      expect.stringContaining(mark),
    ])
  })
})

describe('plain requests', () => {
  it.each([
    ['{"error":{"message":"额度不足"}}', '额度不足'],
    ['{"x":1}', '{"x":1}'],
    ['', '502 Bad Gateway'],
  ])('tells what the provider said in %j', async (body, detail) => {
    const url = await serve((_, response) => response.writeHead(502, { 'x-request-id': 'r1' }).end(body))
    await expect(performAiRequest({ url, providerLabel: '图片下载' })).rejects.toThrow(
      `图片下载 请求失败：${detail}（请求ID：r1）`,
    )
  })

  it('tells a time-out from a cancellation', async () => {
    const request = { url: await serve(() => {}), providerLabel: '图片下载', timeoutMs: 1 }
    await expect(performAiRequest(request)).rejects.toThrow('图片下载 请求超时')
    await expect(performAiRequest({ ...request, externalSignal: AbortSignal.abort() })).rejects.toMatchObject({
      name: 'AbortError',
    })
  })

  it.each([
    ['/v1/chat/completions', ['/v1/models']],
    ['/api/paas/v4/', ['/api/paas/v4/models', '/api/paas/v4/v1/models']],
    ['/anthropic', ['/anthropic/v1/models', '/v1/models', '/models']],
  ])('looks for the model list of %s', (path, candidates) => {
    expect(buildModelsUrlCandidates(`https://a.test${path}`)).toEqual(
      candidates.map((found) => `https://a.test${found}`),
    )
  })

  it.each([
    [[404, 200], 'a,b'],
    [[404, 500, 500], '所有候选端点均返回 HTTP 404，该供应商可能未开放模型列表接口。'],
    [[401, 200], '模型列表 请求失败：401 Unauthorized'],
  ])('tries the candidates that answer %j', async (statuses, outcome) => {
    const url = await serve((_, response) => {
      response.statusCode = statuses.shift() ?? 500
      response.end(response.statusCode === 200 ? '{"data":[{"id":"b"},{"id":"a"}]}' : '')
    })
    const listed = fetchModelsOpenAiCompatible(`${url}/anthropic`, 'key')
    expect(
      await listed.then(
        (models) => models.map(({ id }) => id).join(),
        (error) => error.message,
      ),
    ).toBe(outcome)
  })
})

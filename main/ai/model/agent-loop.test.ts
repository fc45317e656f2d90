import { WRITING_LINES } from '@local-cloud/routes/models'
import type { Reply } from '@local-cloud/writing/replies'
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import type { AgentRunParams, AgentTool } from '@shared/ai/tools'
import { describe, expect, it, vi } from 'vitest'
import { startModelClient, WRITING_PATH } from './testing'

const USAGE = { inputTokens: 10, outputTokens: 5, reasoningTokens: 0 }

const calls = (...named: Array<[string, unknown?]>): Reply => ({
  toolCalls: named.map(([name, input]) => ({ name, arguments: input })),
})

function aTool(name: string, handler: AgentTool['handler']) {
  return {
    definition: { name, description: name, inputSchema: { type: 'object', properties: {} } },
    handler: vi.fn(handler),
  }
}

async function startAgent(line: string, replies: Reply[]) {
  const { cloud, model, settingsFor, sentBodies } = await startModelClient()
  cloud.queueReply('*', ...replies.map((reply) => ({ usage: USAGE, ...reply })))
  const settings = await settingsFor(line, 'chapter-assistant')
  const handlers = {
    onTextDelta: vi.fn(),
    onReasoningDelta: vi.fn(),
    onToolUseStart: vi.fn(),
    onToolResult: vi.fn(),
    onAgentStatus: vi.fn(),
  }
  return {
    cloud,
    settings,
    handlers,
    sentBodies,
    prompts: () => cloud.requestsTo(WRITING_PATH).map(({ prompt }) => prompt),
    streamed: () => handlers.onTextDelta.mock.calls.join(''),
    run: (params: Partial<AgentRunParams> = {}) =>
      model.runAgent({
        settings,
        systemPrompt: '你是编辑。',
        userPrompt: '改第一章。',
        tools: [],
        ctx: { projectId: 'p' },
        handlers,
        ...params,
      }),
  }
}

describe.each([
  ['chat', WRITING_LINES.chat],
  ['Responses', WRITING_LINES.responses],
])('the agent on a %s line', (_, line) => {
  it('answers a repeated call from memory, but reads anew after an edit and retries a failed call', async () => {
    let chapter = '旧稿'.repeat(200)
    const read = aTool('read_chapter', async () => ({ content: chapter }))
    const search = aTool('search_project', async () => ({ content: '错'.repeat(300), isError: true }))
    const edit = aTool('edit_chapter', async () => {
      chapter = await Promise.resolve('新稿')
      return { content: '已修改' }
    })
    const agent = await startAgent(line, [
      calls(['read_chapter', { a: 1, b: 2 }], ['search_project']),
      calls(['read_chapter', { b: 2, a: 1 }], ['search_project']),
      { text: '动手改。', ...calls(['edit_chapter'], ['read_chapter', { a: 1, b: 2 }]) },
      { text: '改好了。', reasoning: '核对一遍' },
    ])

    const result = await agent.run({ tools: [read, search, edit] })

    expect(result).toMatchObject({
      finalText: '动手改。改好了。',
      asides: ['动手改。'],
      iterations: 4,
      streamCompleted: true,
      usage: { totalTokens: 60 },
    })
    expect([read, search].map(({ handler }) => handler.mock.calls.length)).toEqual([2, 2])
    expect(agent.prompts()[2]).toContain('（此调用「read_chapter」已用相同参数执行过')
    expect(agent.prompts()[3]).toMatch(/已修改\s+新稿$/)
    expect(result.toolCalls).toHaveLength(6)
    expect(result.toolCalls[1]).toMatchObject({ tool: 'search_project', status: 'error', error: '错'.repeat(240) })
    const [id] = agent.handlers.onToolUseStart.mock.calls[0] ?? []
    expect(agent.handlers.onToolResult).toHaveBeenCalledWith(
      id,
      'read_chapter',
      '旧稿'.repeat(100),
      false,
      expect.any(Number),
    )
    expect(agent.handlers.onReasoningDelta.mock.calls).toEqual([['核对一遍']])
  })

  it('asks for no closing words once its tools have brought all that is wanted', async () => {
    const saved: string[] = []
    const save = aTool('save', async ({ title }) => ({ content: `已保存 ${saved.push(String(title))}` }))
    const agent = await startAgent(line, [calls(['save', { title: '甲' }]), calls(['save', { title: '乙' }])])
    const { toolCalls } = await agent.run({ tools: [save], isDone: () => saved.length === 2 })
    expect([toolCalls.length, agent.prompts().length]).toEqual([2, 2])
  })

  it('continues an answer that was cut at the limit, from all that was written so far', async () => {
    const agent = await startAgent(line, [
      { text: '第一段，', cutOff: true },
      { text: '第二段，', cutOff: true },
      { text: '完。' },
    ])

    const result = await agent.run()

    expect(result).toMatchObject({
      finalText: '第一段，第二段，完。',
      finishReason: 'stop',
      usage: { completionTokens: 15 },
    })
    expect(agent.streamed()).toBe(result.finalText)
    expect(agent.prompts()[2]).toMatch(/改第一章。.*第一段，.*截断.*第二段，.*截断/s)
    expect(agent.sentBodies()[1]?.tool_choice).toBe(line === WRITING_LINES.chat ? 'none' : undefined)
    expect(agent.handlers.onAgentStatus).toHaveBeenCalledWith('回答达到输出上限，正在继续生成...', 8, 8)
  })

  it('leaves the answer its place in the window, however much the tools would read', async () => {
    const asked = Array.from({ length: 7 }, (_, n) => calls(['look', { n }]))
    const agent = await startAgent(line, [...asked, { text: '结论。' }])
    const writingRuntime = { ...agent.settings.writingRuntime!, contextWindow: 32_000 }
    const look = aTool('look', async () => ({ content: '雨'.repeat(20_000) }))
    const result = await agent.run({
      settings: { ...agent.settings, writingRuntime },
      tools: [look],
      maxTokens: 4000,
    })
    expect(result.finalText).toBe('结论。')
    expect(agent.prompts()[1]).toContain('这次请求放不下')
    expect(estimateJsonTokens(agent.sentBodies().at(-1))).toBeLessThan(28_000)
  })

  it.each([
    ['the step limit is reached', [calls(['look', { n: 1 }]), calls(['look', { n: 2 }])], /找到了.*找到了.*已达上限/s],
    ['the limit cuts in before a tool can run', [{ ...calls(['look', { n: 1 }]), cutOff: true }], /已达上限/],
    [
      'the line falls silent',
      [calls(['look', { n: 1 }]), { text: '' }],
      /### 工具结果 1: look\n参数：\{"n":1\}\n找到了/,
    ],
  ])('still gets an answer when %s', async (_, replies, lastPrompt) => {
    const agent = await startAgent(line, [...replies, { text: '结论。' }])

    const result = await agent.run({ maxSteps: 2, tools: [aTool('look', async () => ({ content: '找到了' }))] })

    expect([result.finalText, agent.streamed()]).toEqual(['结论。', '结论。'])
    expect(agent.prompts().at(-1)).toMatch(lastPrompt)
    expect(agent.sentBodies().at(-1)?.tools).toBeUndefined()
  })

  it('tells a model that its call was cut, and takes the text where it writes as long again', async () => {
    const cut: Reply = { ...calls(['edit_chapter', '{"content":"她笑了笑，把账']), cutOff: true }
    const edit = aTool('edit_chapter', async () => ({ content: '已修改' }))
    const agent = await startAgent(line, [cut, cut, { text: '她笑了笑，把账本推回去。' }])
    expect((await agent.run({ tools: [edit], maxSteps: 20 })).finalText).toBe('她笑了笑，把账本推回去。')
    expect(agent.prompts()[1]).toContain('在输出上限处断开')
    expect(agent.prompts()).toHaveLength(3)
  })

  it('runs again with stubs when the model calls a tool that it was not offered', async () => {
    const agent = await startAgent(line, [
      { text: '我先读文件。', ...calls(['shell']) },
      calls(['shell']),
      { text: '正文。' },
    ])

    const result = await agent.run({ disableTools: true })

    expect(result).toMatchObject({ finalText: '正文。', usage: { totalTokens: 45 } })
    expect(JSON.stringify(agent.sentBodies()[1])).not.toContain('"system"')
    expect(agent.prompts()[2]).toMatch(/你是编辑。.*占位工具.*改第一章。.*工具 shell 在当前线路不可用/s)
  })

  it('stops in a tool, without a further model call', async () => {
    const cancel = new AbortController()
    const agent = await startAgent(line, [calls(['look'], ['edit_chapter']), { text: '不该出现' }])
    const edit = aTool('edit_chapter', async () => ({ content: '' }))
    const look = aTool('look', async () => {
      cancel.abort(new Error('任务已停止'))
      return { content: '' }
    })

    await expect(agent.run({ tools: [look, edit], ctx: { projectId: 'p', signal: cancel.signal } })).rejects.toThrow(
      '任务已停止',
    )

    expect(edit.handler).not.toHaveBeenCalled()
    expect(agent.prompts()).toHaveLength(1)
  })
})

describe('uneven lines', () => {
  it('takes the text out of a call that was meant to save it', async () => {
    const draft = '正文'.repeat(150)
    const agent = await startAgent(WRITING_LINES.chat, [
      calls(['write_file', { path: 'a.md', file: { content: draft } }]),
    ])
    expect((await agent.run({ disableTools: true, recoverDisabledToolCall: true })).finalText).toBe(draft)
  })

  it('takes it also from a model that is offered other tools, once nothing else makes it write', async () => {
    const draft = '正文'.repeat(150)
    const agent = await startAgent(WRITING_LINES.chat, Array(8).fill(calls(['write_file', { content: draft }])))
    const tools = [aTool('read_chapter', async () => ({ content: '旧稿' }))]
    expect((await agent.run({ tools, maxSteps: 1 })).finalText).toBe(draft)
    expect(agent.streamed()).toBe(draft)
  })

  it.each<[string, Reply]>([
    ['the model has no room', { status: 400 }],
    ['nothing is left on the account', { status: 402 }],
    ['nothing is left of the quota', { status: 403, body: { error: { message: '账户余额不足' } } }],
  ])('keeps a cut answer for whose continuation %s', async (_, refusal) => {
    const agent = await startAgent(WRITING_LINES.chat, [{ text: '写到这里', cutOff: true }, refusal])
    expect(await agent.run()).toMatchObject({ finalText: '写到这里', finishReason: 'length' })
  })

  it('goes on without tools when the line refuses them', async () => {
    const refusal = { status: 400, body: { error: { message: 'This model does not support tools' } } }
    const agent = await startAgent(WRITING_LINES.chat, [refusal, { text: '正文。' }])
    const tools = [aTool('look', async () => ({ content: '' }))]
    const promptWithoutTools = async () => '技能全文。'
    expect((await agent.run({ tools, promptWithoutTools })).finalText).toBe('正文。')
    expect(agent.sentBodies().map((body) => Boolean(body.tools))).toEqual([true, false])
    expect(agent.prompts().map((prompt) => prompt.includes('技能全文。'))).toEqual([false, true])
  })

  it('does not take a Responses stream that just stops for a finished one', async () => {
    const events = [
      { type: 'response.output_item.added', output_index: 0, item: { type: 'message', id: 'm' } },
      { type: 'response.output_text.delta', item_id: 'm', delta: '半句' },
    ]
    const body = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')
    const unfinished = { status: 200, body, headers: { 'content-type': 'text/event-stream' } }
    const agent = await startAgent(WRITING_LINES.responses, [unfinished, { text: '开头', cutOff: true }, unfinished])

    expect(await agent.run()).toMatchObject({ finalText: '半句', streamCompleted: false })
    await expect(agent.run()).rejects.toThrow('Responses 续写流未收到完整结束事件（finish_reason=unknown）。')
  })
})

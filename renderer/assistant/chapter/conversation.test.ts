import { NO_COMMAND_ID } from '@renderer/ai/context/assistant-vocabulary'
import { renderReplyWithCode } from '@renderer/markdown/code-blocks'
import type { AiStreamEventBody } from '@shared/ai/types'
import { withBrokenOffCalls, withReplyProgress } from '@shared/assistant/reply'
import { aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { describeToolAction, formatToolArgs, groupedToolCalls } from '../tool-calls'
import { breakOffReply, completeAssistantReply, newMessage, readStoredMessages } from './replies'
import { routeMessage } from './routing'
import { getResolvedChapterAssistantTemplates } from './templates'

const says = (delta: string): AiStreamEventBody => ({ type: 'chunk', delta, charCount: 0 })
const calls = (toolName: string): AiStreamEventBody => ({
  type: 'tool_use_start',
  toolUseId: toolName,
  toolName,
  args: {},
})
const streamed = (...events: AiStreamEventBody[]) =>
  events.reduce(withReplyProgress, newMessage('assistant', '', { turns: [] }))

it.each([
  [
    'as it was streamed',
    completeAssistantReply(streamed(says('先读'), calls('a'), says('好了')), '先读好了', []),
    ['先读', '好了'],
  ],
  [
    'with another final text',
    completeAssistantReply(streamed(says('先读'), calls('a'), says('好')), '好了', []),
    ['', '好了'],
  ],
  ['empty', completeAssistantReply(streamed(), '', []), ['模型没有返回内容，请重试或更换线路。']],
  ['stopped after a call', breakOffReply(streamed(calls('a'))), ['', '已停止生成']],
  ['failed after some words', breakOffReply(streamed(says('半句')), '断线'), ['半句']],
  [
    'stored with calls only',
    readStoredMessages([{ ...streamed(calls('a')), content: '答\n\n本次使用知识来源：甲' }])[0]!,
    ['答', ''],
  ],
])('a reply ends %s', (_name, reply, texts) => {
  expect(reply.turns?.map(({ text }) => text)).toEqual(texts)
})

it('names its author’s sources below a reply, and none of the program’s own', () => {
  const entry = { sourceType: 'canon-fact' as const, sourceLabel: '设定', snippet: '', keywords: [] }
  const used = ['skill:story:body', 'skill-reference:story:a.md', 'prompt-context:story-state', '渡口规矩']
  const { content } = completeAssistantReply(
    streamed(),
    '答',
    used.map((title) => ({ ...entry, documentId: title, title })),
  )
  expect(content).toBe('答\n\n本次使用知识来源：《渡口规矩》（设定）')
})

it('groups neighbouring calls, breaks off those that never ended, and words them', () => {
  const groups = groupedToolCalls(
    withBrokenOffCalls(streamed(...['search_project', 'skill_load', 'read_chapter', 'search_project'].map(calls))),
  )
  expect(groups.map(({ label, items }) => label + items.length)).toEqual(['搜索线索2', '读取资料1', '搜索线索1'])
  expect(groups[1]?.items[0]).toMatchObject({ status: 'error', result: '（连接中断）' })
  const args = { query: ' 剑 ', scope: ['chapters', 'x'], more: {}, fourth: 1 }
  expect(describeToolAction({ toolName: 'search_project', args }, true)).toBe('搜索 分集、x 中与“剑”相关的资料')
  expect(formatToolArgs(args)).toBe('query=剑 · scope=chapters, x · more=[object]')
})

it.each([
  ['novel', '/去AI味', true, { kind: 'model', template: { id: 'humanize-ai' } }],
  ['novel', '/去ai味', false, { text: '降低AI感需要先选中要处理的正文片段。' }],
  ['novel', '去掉AI味', true, { kind: 'model', template: undefined }],
  ['short-drama', '/降ai', true, { text: expect.stringContaining('不再支持斜杠命令') }],
  ['short-drama', '帮我去一下AI味', false, { text: expect.stringContaining('请先选中') }],
  ['short-drama', '帮我去一下AI味', true, { kind: 'diversion' }],
  ['short-drama', '继续生成B03', false, { kind: 'diversion' }],
  ['short-drama', '把“继续生成分镜”改得像导演说的', false, { kind: 'model' }],
] as const)('in a %s, %s (selection: %s) takes its route', (projectKind, prompt, hasSelection, route) => {
  const diversions = { runShortDramaHumanize: async () => ({ ok: true as const }) }
  expect(routeMessage({ prompt, hasSelection }, aProject({ projectKind }), diversions)).toMatchObject(route)
})

it('takes no words of a quoted script for a command', () => {
  const quoted = { prompt: '[润色] 林晚：继续往B2走。', templateId: NO_COMMAND_ID, hasSelection: true }
  expect(routeMessage(quoted, aProject({ projectKind: 'short-drama' }), {})).toEqual({ kind: 'model' })
})

it('lets a project reword a quick action, but not take a script away from the cloud rewrite', () => {
  const own = (id: string) => ({ id, label: '自定', prompt: '我的', requiresSelection: false })
  const templates = getResolvedChapterAssistantTemplates(
    aProject({ projectKind: 'short-drama', chapterAssistantTemplates: [own('mine'), own('humanize-ai')] }),
  )
  expect(templates.filter(({ label }) => label === '自定')).toMatchObject([
    { prompt: '', task: 'humanize-cloud', requiresSelection: true },
    { id: 'mine', icon: 'bot', isBuiltIn: false },
  ])
})

it('renders code for copying exactly, and nothing that could run or load', () => {
  const code = 'a <b> & "100%"'
  const view = document.createElement('div')
  view.innerHTML = renderReplyWithCode(
    `![x](https://x.test/a.png) <img src=x onerror=alert(1)> ~~删~~\n\n\`\`\`sql\n${code}\n\`\`\`\n\`\`\`ts\nlet a\n\`\`\``,
  )
  expect(view.querySelector('img, b')).toBeNull()
  expect(view.querySelector('del')?.textContent).toBe('删')
  expect([...view.querySelectorAll('.code-head span')].map((label) => label.textContent)).toEqual(['code', 'ts'])
  expect(decodeURIComponent(view.querySelector('button')?.dataset.code ?? '')).toBe(code)
})

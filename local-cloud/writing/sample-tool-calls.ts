// The sample model uses tools too, or nobody could try them without a model. It never deletes anything.

import { scriptedCall } from '@shared/decomposition/scripted-answers'
import { asRecord, recordList, type UnknownRecord } from '@shared/values'
import type { RecordedRequest } from '../recorder'
import { sampleLongTextCalls } from './long-text/tool-calls'
import { contentText, messagesOf, toolName } from './request'

/** The agents of asset decomposition get the answers of a test job, marked as samples. */
function sampleDecompositionCalls({ body }: RecordedRequest) {
  const [system = '', task = ''] = messagesOf(asRecord(body.requestBody)).map(({ content }) => contentText(content))
  const call = scriptedCall(system, task, '示例')
  return call ? [call] : []
}

interface SampleToolCall {
  name: string
  arguments: UnknownRecord
}

/** The calls that a request is worth. They are made once, and only when their tool is offered. */
type Rule = (request: RecordedRequest) => SampleToolCall[]

const loadRequiredSkills: Rule = ({ prompt }) => {
  const ids = [...prompt.matchAll(/必须先显式调用 `skill_load\(\{ skill_id: "([^"]+)"/g)].map(([, id]) => id)
  return [...new Set(ids)].map((id) => ({ name: 'skill_load', arguments: { skill_id: id } }))
}

export const SAMPLE_ENTRY = {
  type: '示例',
  title: '示例设定：渡口的规矩',
  content: '【示例】入夜后渡口只留一条船，过江的人不得报真名。（本地云给出的示例提案，不是模型的创作。）',
}

const proposeEntry: Rule = ({ taskType, prompt }) =>
  taskType === 'global-assistant' && /^当前模式：ingest$/m.test(prompt)
    ? [{ name: 'propose_worldview', arguments: SAMPLE_ENTRY }]
    : []

const SAMPLE_PASSAGE = '【示例】风从江面上压过来，灯焰矮了一矮，又直起身。（本地云给出的示例，不是模型的创作。）'

/** A rewrite marks the first line of the selection; without a selection, and for a continuation, a passage is added. */
const editChapter: Rule = ({ taskType, prompt }) => {
  const wish = prompt.match(/^(?:快捷动作|作者的请求)：.*/gm)?.join('') ?? ''
  if (taskType !== 'chapter-assistant' || !/改写|续写|润色|扩写/.test(wish) || /^正在编辑的文档《/m.test(prompt))
    return []
  const search = wish.includes('续写') ? undefined : /^当前选中的文本：\n(.+)/m.exec(prompt)?.[1]
  const edit = search
    ? { operation: 'replace', search, content: `【示例】${search}` }
    : { operation: 'append', content: SAMPLE_PASSAGE }
  return [{ name: 'edit_chapter', arguments: edit }]
}

const SAMPLE_STYLE = [
  '句长：【示例】平时一句 12 到 20 字，紧张处缩到 8 字以内，并且单句成段。',
  '对白：每人一次只说一件事，不解释；真话停在动作上，由对方猜出来。',
  '视角：贴着主角，只写主角看得到的；心思由一个多余的小动作露出来。',
  '情绪：先压住三段再放，放出来只用一句，下一句立刻转到旁人。',
  '信息：每章只揭开一件事，并且换来一个更大的疑问。',
  '钩子：停在刚看见、还没看清的那一刻。',
  '禁用：总结人生道理的收尾，连着两个以上的比喻。',
  '（本地云的示例，没有真正读过样本。）',
].join('\n')

const SAMPLE_FINGERPRINT = {
  sourceType: 'reference-style-profile',
  content: `# 示例风格指纹\n\n${SAMPLE_STYLE}`,
  summary: SAMPLE_STYLE,
  keywords: ['风格指纹', '示例'],
}

const saveFingerprint: Rule = ({ taskType, prompt }) => {
  const title = /^### (《.*风格指纹.*)$/m.exec(prompt)?.[1]
  return taskType === 'style-fingerprint-extract' && title
    ? [{ name: 'knowledge_save_document', arguments: { title, ...SAMPLE_FINGERPRINT } }]
    : []
}

const RULES: Rule[] = [
  loadRequiredSkills,
  editChapter,
  proposeEntry,
  saveFingerprint,
  sampleLongTextCalls,
  sampleDecompositionCalls,
]

export function sampleToolCalls(request: RecordedRequest): SampleToolCall[] {
  const body = asRecord(request.body.requestBody)
  const offered = recordList(body.tools).map(toolName)
  const called = messagesOf(body)
    .flatMap((message) => (message.type === 'function_call' ? [message] : recordList(message.tool_calls)))
    .map(toolName)
  const isDue = ({ name }: SampleToolCall) => offered.includes(name) && !called.includes(name)
  return RULES.map((rule) => rule(request).filter(isDue)).find((calls) => calls.length > 0) ?? []
}

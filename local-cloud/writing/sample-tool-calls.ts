// The sample model uses tools too, or nobody could try them without a model. It never deletes anything.
import { asRecord, asText, recordList, type UnknownRecord } from '@shared/values'
import type { RecordedRequest } from '../recorder'
import { messagesOf } from './request'

export interface SampleToolCall {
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

const RULES: Rule[] = [loadRequiredSkills, proposeEntry]

/** Of a tool or of a call, in either form of request. */
const toolName = (entry: UnknownRecord) => asText(entry.name ?? asRecord(entry.function).name)

export function sampleToolCalls(request: RecordedRequest): SampleToolCall[] {
  const body = asRecord(request.body.requestBody)
  const offered = recordList(body.tools).map(toolName)
  const called = messagesOf(body)
    .flatMap((message) => (message.type === 'function_call' ? [message] : recordList(message.tool_calls)))
    .map(toolName)
  const isDue = ({ name }: SampleToolCall) => offered.includes(name) && !called.includes(name)
  return RULES.map((rule) => rule(request).filter(isDue)).find((calls) => calls.length > 0) ?? []
}

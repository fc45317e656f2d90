import type { AssistantMessage, GlobalAssistantSession } from '@shared/assistant/types'
import type { AiRunRecord } from '@shared/knowledge/types'
import {
  type Codec,
  cellText,
  defineOpenCodec,
  filledList,
  filledObject,
  filledText,
  flag,
  list,
  objectOrNull,
  optionalNumber,
  optionalText,
  text,
  times,
} from './codec'

export const messageCodec = defineOpenCodec<AssistantMessage>({ id: text, role: text, content: text })

export const assistantSessionCodec = defineOpenCodec<GlobalAssistantSession>({
  id: text,
  title: text,
  model: optionalText,
  modelPinned: flag,
  messages: list,
  proposal: objectOrNull,
  lastProposalPrompt: text,
  lastAssistantReply: text,
  ...times,
})

const runColumns = defineOpenCodec<AiRunRecord>({
  id: text,
  task: text,
  projectId: null,
  chapterId: optionalText,
  clientKey: optionalText,
  provider: text,
  model: text,
  modelProtocol: filledText,
  status: text,
  startedAt: text,
  finishedAt: optionalText,
  durationMs: optionalNumber,
  usage: filledObject,
  usedKnowledge: list,
  usedSkills: list,
  repairTriggered: flag,
  error: text,
  responsePreview: text,
  output: filledObject,
  toolCalls: filledList,
})

export const aiRunCodec: Codec<AiRunRecord> = {
  toRow: runColumns.toRow,
  fromRow: (row) => ({ ...runColumns.fromRow(row), projectId: cellText(row.project_id) }),
}

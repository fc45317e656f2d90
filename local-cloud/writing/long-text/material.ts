// The requests of long-text jobs name no task type. They are told by their tools and the keys of their material.
import { asRecord, isRecord, parseJson, recordList, type UnknownRecord } from '@shared/values'
import { contentText, messagesOf, toolName } from '../request'

export const SAMPLE_NAMES = { characters: '示例人物', scenes: '示例场景', props: '示例道具' }

export const sampleText = (subject: string) => `【示例】${subject}：由本地云填写，不是模型的创作。`

/** The first user message, also in later turns. */
function taskOf(request: UnknownRecord): string {
  return contentText(messagesOf(request).find(({ role }) => role === 'user')?.content)
}

function jsonLines(text: string): UnknownRecord[] {
  return (text.match(/(?<=^|工作包：)\{".*/gm) ?? []).map(parseJson).filter(isRecord)
}

export function materialOf(request: UnknownRecord): UnknownRecord {
  return jsonLines(taskOf(request))[0] ?? {}
}

/** What an agent is to hand in or to dispatch. */
export function workOf(request: UnknownRecord): UnknownRecord {
  return jsonLines(taskOf(request)).findLast((line) => 'unitIds' in line) ?? {}
}

export function longTextTaskType(request: UnknownRecord): string | undefined {
  const tools = recordList(request.tools).map(toolName)
  // The coordinator of an asset decomposition has the same tool, but other tasks.
  if (tools.includes('spawn_subagent')) {
    const isOurs = JSON.stringify(request.tools).includes('subagent_id') && taskOf(request).includes('工作包：')
    return isOurs ? 'long-text-coordinator' : undefined
  }
  const material = materialOf(request)
  if (tools.includes('submit_decomposition')) {
    if (material.candidateSets) return 'long-text-registrar'
    if (material.entityGroups) return 'long-text-asset-integration'
    return asRecord(recordList(material.chunks)[0]).paragraphs ? 'long-text-asset-reading' : undefined
  }
  if (material.sourceSegments) return 'long-text-reading'
  if (material.clusters && material.mentions) return 'long-text-registry'
  return material.topic && material.chapters ? 'long-text-integration' : undefined
}

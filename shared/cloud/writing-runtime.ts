import { isOneOf } from '../values'
import type {
  CloudModelEntry,
  ModelCapabilities,
  ResolvedWritingModel,
  WritingMetadata,
  WritingModelChoice,
} from './types'

/** These families use tools even where the cloud's list does not say so. */
const TOOL_USING_FAMILIES =
  /gpt-[45]|gpt-3\.5-turbo|claude[-\s]?[34]|sonnet|opus|haiku|gemini[-\s]?(1\.5|2\.0|pro|flash)|qwen[-\s]?(2\.5|max|plus)/i

export function supportsWritingModelImageInput(
  writing: WritingMetadata & { capabilities?: ModelCapabilities },
): boolean {
  const { capabilities, protocol, supportsStreaming, supportsImageInput, supportsVision } = writing
  if (supportsStreaming !== true || !isOneOf(protocol, ['chat-completions', 'responses'])) return false
  return ![capabilities?.imageInput, capabilities?.llm?.imageInput, supportsImageInput, supportsVision].includes(false)
}

const manualEntry = (entries: readonly CloudModelEntry[], { model, modelSelectionMode }: WritingModelChoice) =>
  modelSelectionMode === 'manual' ? entries.find(({ value }) => value === model) : undefined

/** The author's own choice while the account still lists it, else the cloud's default. */
export const findWritingEntry = (entries: readonly CloudModelEntry[], choice: WritingModelChoice) =>
  manualEntry(entries, choice) ?? entries.find(({ writing }) => writing?.isDefault) ?? entries[0]

export function resolveWritingModel(entries: CloudModelEntry[], choice: WritingModelChoice): ResolvedWritingModel {
  const entry = findWritingEntry(entries, choice)
  if (!entry) throw new Error('当前云端账号没有可用的写作模型。')
  const { value, label, writing, capabilities } = entry
  if (!writing) throw new Error(`云端模型缺少 writing 运行元数据：${value}`)
  return {
    model: value,
    modelSelectionMode: manualEntry(entries, choice) ? 'manual' : 'cloud-default',
    runtime: {
      modelKey: value,
      modelName: label || undefined,
      protocol: writing.protocol,
      supportsTools: writing.supportsTools === true || TOOL_USING_FAMILIES.test(`${value} ${label}`),
      supportsStreaming: writing.supportsStreaming === true,
      supportsImageInput: supportsWritingModelImageInput({ ...writing, capabilities }),
      systemRole: writing.systemRole,
      isDefault: writing.isDefault === true,
      contextWindow: writing.contextWindow || undefined,
    },
  }
}

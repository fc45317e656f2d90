import { asRecord, asText, type UnknownRecord } from '@shared/values'

/** A page's request to the AI, as the adapter reads it. */
export interface WebAiTask {
  fields: UnknownRecord
  name?: string
  context: UnknownRecord
  /** The project that is billed. Without one it is the page's. */
  projectId?: string
  /** By which the page may cancel it. */
  key: string
  hasOwnPrompt: boolean
  /** The page expects a record, even when the model has answered in plain text. */
  isStructured: boolean
}

export function readWebAiTask(payload: unknown): WebAiTask {
  const fields = asRecord(payload)
  const context = asRecord(fields.context)
  const name = typeof fields.task === 'string' ? fields.task : undefined
  const hasOwnPrompt = typeof fields.prompt === 'string' || Array.isArray(fields.messages) || 'input' in fields
  return {
    fields,
    name,
    context,
    projectId: [fields.projectId, context.projectId].find((id) => typeof id === 'string'),
    key: asText(fields.clientTaskId) || asText(fields.clientKey),
    hasOwnPrompt,
    isStructured: !hasOwnPrompt && name !== undefined,
  }
}

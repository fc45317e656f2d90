// What a unit asks of the model, and how the model's answers reach the job database.
import type { StreamFunction } from '@main/ai/model/tool-agent/types'
import type { RunUsage } from '@main/ai/model/tool-agent/usage'
import type { ModelPrompt } from '@shared/long-text-decomposition/content-errors'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import type { LongTextAssignment } from '@shared/long-text-decomposition/records'
import { errorMessage } from '@shared/values'
import { z } from 'zod'

export interface ModelRequest {
  unitId: string
  model: LongTextModelSnapshot
  prompt: ModelPrompt
  stream: StreamFunction
  signal: AbortSignal
  onFirstToken(): Promise<unknown>
  /** After every reply that came to its end, with the usage of that reply. */
  onUsage(usage: RunUsage): Promise<unknown>
}

export interface Submission {
  schema: z.ZodType
  /** The unit itself, or the checkpoints of a reading block. */
  pending: readonly string[]
  acceptsParts?: boolean
  /** False: only a part was staged. */
  submit(id: string, data: unknown, part?: { id: string; more: boolean }): Promise<boolean>
  readEvidence?(ref: string, offset: number): unknown
}

export interface Dispatch {
  assignments: readonly LongTextAssignment[]
  /** Settles when the child is saved or has failed. */
  run(unitId: string): Promise<void>
}

/** A failure of the storage, not of the model's data: asking the model again would not help. */
export class TansyPersistenceError extends Error {
  constructor(cause: unknown) {
    super(`成果保存失败，已停止模型补交：${errorMessage(cause)}`, { cause })
  }
}

/** The child cannot be started again without the user. */
export class FinalDispatchError extends Error {}

export const codedError = (message: string, code: string) => Object.assign(new Error(message), { code })

const schemaTexts = new WeakMap<z.ZodType, string>()

/** The JSON Schema that the model is shown. Planners measure it thousands of times. */
export function schemaText(schema: z.ZodType): string {
  let text = schemaTexts.get(schema)
  if (text === undefined) {
    const { $schema: _dialect, ...shown } = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' })
    schemaTexts.set(schema, (text = JSON.stringify(shown)))
  }
  return text
}

/*
 * Checks the description of a model and returns a plain copy that a job can store. `modelSnapshot`
 * looks for credentials first, then for unknown members, then tests the values and the size, so
 * the error names the gravest problem.
 */
import { z } from 'zod'
import { isRecord } from '../values'
import { json } from './encoding'

const MAX_SNAPSHOT_BYTES = 8192
/**
 * Matches whole key names in either case, so `apiKey` and `access_token` are caught while
 * `maxOutputTokens` passes.
 */
const CREDENTIAL_KEY =
  /^(?:api[-_]?key|(?:access|refresh)[-_]?token|authorization|password|secret|credential|headers)$/i

function text(label: string, maxLength = 2048) {
  const error = `${label}无效`
  // The length is measured with surrounding blanks, and the value is kept untrimmed.
  return z.string({ error }).refine((value) => value.trim() !== '' && value.length <= maxLength, error)
}

const tokens = z.int({ error: '模型预算无效' }).positive('模型预算无效')

/** The members stand in the order in which they are tested. */
const snapshotSchema = z.object({
  catalogId: text('模型 catalogId'),
  model: text('模型 model'),
  route: text('模型 route'),
  promptVersion: text('模型 promptVersion'),
  schemaVersion: text('模型 schemaVersion'),
  displayName: text('模型显示名称').optional(),
  protocol: z.enum(['chat-completions', 'responses'], '模型协议无效'),
  systemRole: z.enum(['system', 'developer'], '系统角色无效').optional(),
  supportsStreaming: z.boolean('流式能力无效').optional(),
  family: z.literal('deepseek-v4', '模型家族无效').optional(),
  contextWindow: tokens.optional(),
  maxOutputTokens: tokens.optional(),
  temperature: z.number('采样参数无效').optional(),
  reasoningEffort: text('思考档位', 64).optional(),
})

/** The model of one role of a job, frozen when the job is made. */
export type LongTextModelSnapshot = z.infer<typeof snapshotSchema>

/** What a job stores must never hold a credential, at whatever depth. */
export function noSecrets(value: unknown): void {
  if (typeof value !== 'object' || value === null) return
  // Object.entries also walks arrays, so a credential in a list of records is found. Only keys are
  // tested, not values.
  for (const [key, member] of Object.entries(value)) {
    if (CREDENTIAL_KEY.test(key)) throw new Error('模型快照／配置不能包含凭据')
    noSecrets(member)
  }
}

export function modelSnapshot(model: unknown): LongTextModelSnapshot {
  noSecrets(model)
  // Needed because z.object drops unknown members silently; here they must fail.
  if (!isRecord(model) || Object.keys(model).some((key) => !Object.hasOwn(snapshotSchema.shape, key))) {
    throw new Error('模型快照字段无效')
  }
  const parsed = snapshotSchema.safeParse(model)
  // Only the first issue is reported, hence the order of the schema.
  if (!parsed.success) throw new Error(parsed.error.issues[0]?.message)
  // The round trip detaches the result from the caller's object.
  return JSON.parse(json(parsed.data, MAX_SNAPSHOT_BYTES))
}

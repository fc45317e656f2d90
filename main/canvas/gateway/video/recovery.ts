import { readJson } from '@main/cloud/answers'
import { canvasAuthErrorFields } from '@shared/canvas/errors/connection'
import { CLOUD_IDENTIFIER } from '@shared/canvas/errors/node-error'
import { LEGACY_WORKFLOW_LINE, WORKFLOW_LINE } from '@shared/canvas/video/lines'
import { getErrorMessage } from '@shared/logging/error-message'
import {
  asRecord,
  asText,
  isOneOf,
  isRecord,
  recordList,
  scalarText,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { videoTasksPath } from './cloud-task'
import { fetchVideoRecoveryWithRetry, videoRecoveryQueryFailure } from './recovery-query'
import {
  CLIENT_REQUEST_PREFIXES,
  clientRequestPrefixOf,
  managedSeedanceCloudMetadata,
  prefixedManagedSeedanceTaskId,
  videoClientRequestId,
} from './task-identity'

const ROUTE_TIMEOUT_MS = 30_000
const MAX_LISTED_TASKS = 50

const MANAGED_AUTODL_COMFYUI_MODEL_PREFIX = 'desktop-autodl-comfyui-api::'
const MODEL_ID = /^desktop-([a-z][a-z\d-]{0,63})-seedance-api::/

const LOGIN_CODES = ['CANVAS_LOGIN_REQUIRED', 'AUTH_SESSION_EXPIRED']

/** An answer that ends the recovery. */
class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly payload: UnknownRecord,
  ) {
    super(asText(payload.error))
  }
}

type ReadTasks = (query: Record<string, string>) => Promise<UnknownRecord>

interface RefusalTexts {
  /** When the cloud refuses. */
  unavailable: string
  /** What the author can do after signing in again. */
  afterLogin: string
}

/** Asks the cloud, and never orders anything. */
async function answerRecovery(
  { gateway, response, hungUp }: GatewayExchange,
  { unavailable, afterLogin }: RefusalTexts,
  recover: (read: ReadTasks) => Promise<object>,
): Promise<void> {
  const signal = AbortSignal.any([hungUp, AbortSignal.timeout(ROUTE_TIMEOUT_MS)])

  async function read(query: Record<string, string>): Promise<UnknownRecord> {
    const path = `${videoTasksPath('')}?${new URLSearchParams(query)}`
    const answer = await fetchVideoRecoveryWithRetry(gateway.options.cloudFetch, path, signal)
    const body = asRecord(await readJson(answer))
    if (answer.ok) return body
    const isLoginLost = answer.status === 401 || [body.code, body.error].some((code) => isOneOf(code, LOGIN_CODES))
    if (!isLoginLost) throw new Refusal(answer.status, { error: unavailable })
    const code = 'CANVAS_LOGIN_REQUIRED'
    const message = `砚舟写作账号登录已失效，请重新登录后${afterLogin}。`
    throw new Refusal(answer.status, { error: code, code, message, ...canvasAuthErrorFields(body) })
  }

  try {
    writeJson(response, 200, await recover(read))
  } catch (error) {
    if (error instanceof Refusal) return writeJson(response, error.status, error.payload)
    gateway.options.onDiagnostic(`video recovery: ${getErrorMessage(error)}`)
    const problem = videoRecoveryQueryFailure(error)
    writeJson(response, problem.status, problem)
  }
}

const summarize = (task: UnknownRecord) => ({
  id: scalarText(task.id),
  status: scalarText(task.status) || 'unknown',
  model: scalarText(task.model, 240),
  provider: scalarText(task.provider, 64),
  createdAt: scalarText(task.createdAt, 40),
  completedAt: scalarText(task.completedAt, 40),
  promptExcerpt: scalarText(task.promptExcerpt ?? task.prompt, 500),
  providerAccepted: task.providerAccepted === true,
})

/** The recent tasks of the project, page by page, for an author who looks for one. */
export function listVideoTasks(exchange: GatewayExchange): Promise<void> {
  const { projectId, url } = exchange
  const cursor = trimmedText(url.searchParams.get('cursor'))
  const texts = { unavailable: '暂时无法读取云端任务，请恢复登录或稍后重试。', afterLogin: '继续找回原任务' }
  return answerRecovery(exchange, texts, async (read) => {
    if (!projectId || (cursor && !CLOUD_IDENTIFIER.test(cursor))) {
      throw new Refusal(400, { error: 'VIDEO_RECOVERY_IDENTITY_INVALID' })
    }
    const { tasks, nextCursor } = await read({ recoveryList: '1', projectId, ...(cursor && { cursor }) })
    if (!Array.isArray(tasks)) {
      const error = '云端旧任务找回服务尚未更新，请联系管理员更新云端。'
      throw new Refusal(503, { error, code: 'VIDEO_RECOVERY_LOOKUP_UNAVAILABLE' })
    }
    const summaries = recordList(tasks.slice(0, MAX_LISTED_TASKS)).map(summarize)
    return {
      tasks: summaries.filter(({ id }) => CLOUD_IDENTIFIER.test(id)),
      nextCursor: CLOUD_IDENTIFIER.test(asText(nextCursor)) ? nextCursor : null,
    }
  })
}

function lineOfModel(modelId: string): string {
  if (modelId.startsWith(MANAGED_AUTODL_COMFYUI_MODEL_PREFIX)) return WORKFLOW_LINE
  return MODEL_ID.exec(modelId)?.[1] ?? ''
}

/** The task that a request of the canvas has become, or one that was chosen from the list. */
export function findVideoTask(exchange: GatewayExchange): Promise<void> {
  const { projectId, url } = exchange
  const [requestId = '', modelId = '', taskId = ''] = ['requestId', 'modelId', 'taskId'].map((name) =>
    trimmedText(url.searchParams.get(name)),
  )
  const modelLine = lineOfModel(modelId)

  const texts = { unavailable: 'MANAGED_VIDEO_QUERY_UNAVAILABLE', afterLogin: '找回原任务' }
  return answerRecovery(exchange, texts, async (read) => {
    if (!projectId || !CLOUD_IDENTIFIER.test(taskId || requestId)) {
      throw new Refusal(400, { error: 'VIDEO_RECOVERY_IDENTITY_INVALID' })
    }
    let found: UnknownRecord | undefined
    for (const prefix of taskId || modelLine ? [clientRequestPrefixOf(modelLine)] : CLIENT_REQUEST_PREFIXES) {
      const clientRequestId = videoClientRequestId(prefix, projectId, requestId)
      const body = await read(taskId ? { recoveryTaskId: taskId, projectId } : { clientRequestId })
      if (!Object.hasOwn(body, 'task')) throw new Refusal(503, { error: 'VIDEO_RECOVERY_LOOKUP_UNAVAILABLE' })
      const { task } = body
      if (!isRecord(task)) continue
      if (!taskId && task.clientRequestId !== clientRequestId) {
        throw new Refusal(502, { error: 'VIDEO_RECOVERY_IDENTITY_MISMATCH' })
      }
      if (found && found.id !== task.id) {
        const error = '原请求对应多个云端任务，无法安全自动绑定。'
        throw new Refusal(409, { error, code: 'VIDEO_RECOVERY_IDENTITY_AMBIGUOUS' })
      }
      found = task
    }
    const line = scalarText(found?.provider) || modelLine
    const foundId = scalarText(found?.id)
    return {
      submitId: foundId && prefixedManagedSeedanceTaskId(foundId, line === LEGACY_WORKFLOW_LINE ? WORKFLOW_LINE : line),
      ...managedSeedanceCloudMetadata(found ?? {}, taskId),
      status: scalarText(found?.status) || 'unknown',
      model: scalarText(found?.model),
    }
  })
}

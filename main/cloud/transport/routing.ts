// Which transport a request takes, and whether it may be sent again.
import { asRecord, parseJson, trimmedText } from '@shared/values'
import { type ConnectionPools, standardFetch } from './clients'
import { RAW_TRANSPORT_LABEL, rawHttpRequest } from './raw'
import { type CloudRequestInit, isStreamBody, type Transport } from './request'

export const WORKSPACE_SYNC_PATH = '/api/desktop/workspace-sync/'

const ASSET_LIBRARY = /^\/api\/projects\/[^/]+\/asset-library(\/|$)/
const ASSET_LIBRARY_ENTRY = /^\/api\/projects\/[^/]+\/asset-library\/(nodes|items)(\/[^/]+)?$/
const REALTIME = /\/api\/desktop\/workspace-sync\/projects\/[^/]+\/realtime([/?]|$)/
const PATCH = /^\/api\/desktop\/workspace-sync\/projects\/[^/]+\/patch$/
const VIDEO_TASK = /^\/api\/desktop\/seedance\/tasks\/[^/?]+$/
const VIDEO_TASK_LIST = '/api/desktop/seedance/tasks?'
/** They read or keep what was paid for, or bring skills. */
const FREE_POSTS = /^\/api\/desktop\/(?:task-status|ai-run-output|skills|tansy-image\/tasks)\b/
const VIDEO_RECOVERY_KEYS = ['recoveryList', 'recoveryTaskId', 'taskId', 'clientRequestId']

export interface LongTransportOptions {
  longImageTransport?: boolean
  longWritingTransport?: boolean
  longTaskTransport?: boolean
}

export interface RequestKind {
  method: string
  isWorkspace: boolean
  isRealtime: boolean
  /** Somebody pays for it. */
  isOrder: boolean
  isRetryable: boolean
  /** A small read that must get through even when the HTTP clients are congested. */
  isUrgentRead: boolean
  /** What lets the cloud recognise a repeated write; empty without one. */
  operationId: string
}

function isVideoRecoveryRead(path: string): boolean {
  if (!path.startsWith(VIDEO_TASK_LIST)) return VIDEO_TASK.test(path)
  const query = new URLSearchParams(path.slice(VIDEO_TASK_LIST.length))
  return VIDEO_RECOVERY_KEYS.some((key) => query.has(key))
}

export function classifyRequest(path: string, init: CloudRequestInit): RequestKind {
  const method = (init.method ?? 'GET').toUpperCase()
  const isWorkspace = path.startsWith(WORKSPACE_SYNC_PATH) || ASSET_LIBRARY.test(path)
  const patchId = method === 'POST' && PATCH.test(path) ? trimmedText(asRecord(parseJson(init.body)).operationId) : ''
  const idempotencyKey = trimmedText(new Headers(init.headers).get('x-idempotency-key'))
  const isRepeatableWrite = Boolean(patchId || (idempotencyKey && ASSET_LIBRARY_ENTRY.test(path)))
  return {
    method,
    isWorkspace,
    isRealtime: REALTIME.test(path),
    isOrder: method === 'POST' && !isWorkspace && !FREE_POSTS.test(path),
    isRetryable: isWorkspace && (method === 'GET' || isRepeatableWrite) && !isStreamBody(init.body),
    isUrgentRead: method === 'GET' && (path === '/api/user/balance' || isVideoRecoveryRead(path)),
    operationId: patchId || idempotencyKey,
  }
}

interface ChosenTransport {
  label: string
  send: Transport
  /** An ordinary request does not name its transport to the cloud. */
  isOrdinary?: boolean
}

const RAW: ChosenTransport = { label: RAW_TRANSPORT_LABEL, send: rawHttpRequest }
const STANDARD: ChosenTransport = { label: 'standard-fetch', send: standardFetch }

export function chooseTransport(
  kind: RequestKind,
  attempt: number,
  options: LongTransportOptions,
  pools: ConnectionPools,
): ChosenTransport {
  const pooled = (pool: keyof ConnectionPools) => ({ label: 'pooled-fetch', send: pools[pool].fetch })
  if (kind.isUrgentRead) return RAW
  if (kind.isRetryable && attempt === 1) return STANDARD
  if (kind.isRetryable && (attempt > 1 || !kind.isRealtime)) return RAW
  if (options.longTaskTransport) return pooled('tasks')
  if (kind.isWorkspace) return pooled('workspace')
  if (options.longWritingTransport) return pooled('writing')
  if (options.longImageTransport) return pooled('image')
  return { ...STANDARD, isOrdinary: true }
}

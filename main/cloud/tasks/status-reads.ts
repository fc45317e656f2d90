import { asRecord, isRecord, recordList } from '@shared/values'
import { discardBody, readJson } from '../answers'
import { cloudError } from '../errors'
import type { CloudFetch } from '../fetch'
import type { DesktopTaskKey, DesktopTaskSnapshot } from './status'

const STATUS_READ_TIMEOUT_MS = 20_000
export const VIDEO_TASKS_PATH = '/api/desktop/seedance/tasks'

export function taskPath({ id, kind }: DesktopTaskKey): string {
  return `${kind === 'image' ? '/api/tasks' : VIDEO_TASKS_PATH}/${encodeURIComponent(id)}`
}

/** Whole seconds or a date; anything else asks for no pause. */
function retryAfterMs(response: Response): number {
  const text = response.headers.get('retry-after')?.trim() ?? ''
  return /^\d+$/.test(text) ? Number(text) * 1000 : Math.max(0, Date.parse(text) - Date.now()) || 0
}

async function refusal(response: Response, message: string): Promise<Error> {
  await discardBody(response)
  if (response.status !== 401) {
    return cloudError(`${message}: ${response.status}`, {
      status: response.status,
      retryAfterMs: retryAfterMs(response),
    })
  }
  return cloudError('砚舟写作账号登录已失效，请重新登录。', {
    code: 'CANVAS_LOGIN_REQUIRED',
    authReason: 'access-rejected',
  })
}

async function readOneTask(cloudFetch: CloudFetch, key: DesktopTaskKey): Promise<DesktopTaskSnapshot> {
  const response = await cloudFetch(taskPath(key), { signal: AbortSignal.timeout(STATUS_READ_TIMEOUT_MS) })
  if (!response.ok) throw await refusal(response, 'Task snapshot unavailable')
  const answer = asRecord(await readJson(response))
  return { ...(isRecord(answer.task) ? answer.task : answer), ...key }
}

export async function readTaskSnapshots(
  cloudFetch: CloudFetch,
  keys: DesktopTaskKey[],
): Promise<DesktopTaskSnapshot[]> {
  const response = await cloudFetch('/api/desktop/task-status', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ tasks: keys }),
    signal: AbortSignal.timeout(STATUS_READ_TIMEOUT_MS),
  })
  const lacksBatchReads = response.status === 404 || response.status === 405
  if (lacksBatchReads) {
    await discardBody(response)
    return Promise.all(keys.map((key) => readOneTask(cloudFetch, key)))
  }
  if (!response.ok) throw await refusal(response, 'Task snapshots unavailable')
  const { tasks } = asRecord(await readJson(response))
  if (!Array.isArray(tasks)) throw new Error('Invalid task snapshot response')
  return recordList(tasks)
}

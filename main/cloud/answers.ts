import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, parseJson, trimmedList } from '@shared/values'

/** What a failed answer says, redacted, with the request id that the cloud's support asks for. It never fails. */
export async function readErrorText(response: Response): Promise<string> {
  const text = (await response.text().catch(() => '')).trim()
  const body = parseJson(text)
  const { requestId, request_id, upstreamRequestId } = asRecord(body)
  const [id] = trimmedList([requestId, request_id, upstreamRequestId, response.headers.get('x-request-id')])
  const message = getErrorMessage(body, text || `${response.status} ${response.statusText}`.trim())
  return id ? `${message}（请求ID：${id}）` : message
}

/** The body's JSON value; nothing when it is not JSON. */
export async function readJson(response: Response): Promise<unknown> {
  return parseJson(await response.text())
}

/** Frees the connection of an answer that will not be read. */
export async function discardBody(response: Response): Promise<void> {
  await response.body?.cancel().catch(() => {})
}

export function readRetryAfterMs(response: Response): number | undefined {
  const text = response.headers.get('retry-after')?.trim() ?? ''
  const ms = /^\d+(\.\d+)?$/.test(text) ? Number(text) * 1000 : Date.parse(text) - Date.now()
  return Number.isFinite(ms) ? Math.max(0, ms) : undefined
}

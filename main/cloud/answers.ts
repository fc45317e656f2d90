import { limitBytes } from '@main/support/download'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, parseJson, trimmedList } from '@shared/values'

/** Some servers repeat the whole request in their complaint. What is longer than that is none. */
const LONGEST_COMPLAINT = 4 * 1024 * 1024

/** The text of a refusal, up to a limit. It never fails. */
export async function readRefusal(response: Response): Promise<string> {
  const read: Uint8Array[] = []
  try {
    for await (const chunk of limitBytes(response.body ?? [], LONGEST_COMPLAINT, () => new Error())) read.push(chunk)
  } catch {
    // What has come tells enough.
  }
  return Buffer.concat(read).toString()
}

/** What to say of a failed answer that is a web page, as of a proxy: its source tells an author nothing. */
export function describeErrorPage({ status, statusText, headers }: Response, text: string): string | undefined {
  const isPage = headers.get('content-type')?.includes('text/html') || /^(?:<!DOCTYPE html|<html)/i.test(text.trim())
  return text && isPage ? `云端服务返回了异常页面（${status} ${statusText || '请求失败'}），请稍后重试。` : undefined
}

/** What a failed answer says in its own words, redacted, with the request id that support asks for. It never fails. */
export async function readComplaint(response: Response, refusal?: string): Promise<string> {
  const text = (refusal ?? (await readRefusal(response))).trim()
  const body = parseJson(text)
  const { requestId, request_id, upstreamRequestId } = asRecord(body)
  const [id] = trimmedList([requestId, request_id, upstreamRequestId, response.headers.get('x-request-id')])
  const message = getErrorMessage(body, text || `${response.status} ${response.statusText}`.trim())
  return id ? `${message}（请求ID：${id}）` : message
}

/** What an author is told of a failed answer of the cloud. It never fails. */
export async function readErrorText(response: Response): Promise<string> {
  const refusal = await readRefusal(response)
  return readComplaint(response, describeErrorPage(response, refusal) ?? refusal)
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

import { asRecord, asText, parseJson } from '@shared/values'

interface AskOptions {
  method?: 'POST' | 'PUT'
  body?: unknown
  signal?: AbortSignal
}

/** The backend's answer as it comes. A failure is thrown in the backend's own words. */
export async function askBackendFor(path: string, { method, body, signal }: AskOptions = {}): Promise<Response> {
  const headers = { 'content-type': 'application/json' }
  const sent = body === undefined ? {} : { method: method ?? 'POST', headers, body: JSON.stringify(body) }
  const answer = await fetch(path, { ...sent, signal }).catch((error) => {
    throw signal?.aborted ? error : new Error('画布没有回应，请稍后重试')
  })
  if (answer.ok) return answer
  throw new Error(asText(asRecord(parseJson(await answer.text())).error) || '画布没有完成这一步，请重试')
}

export async function askBackend<T>(path: string, options?: AskOptions): Promise<T> {
  return (await askBackendFor(path, options)).json()
}

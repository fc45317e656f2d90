import { assertSessionKept, FETCH_MISSING, pageFetch, requestHeaders, type WebFetch } from './fetch-json'
import { overConnection } from './lost-connection'
import { validateApiPath } from './paths'

export interface RawRequest {
  method?: string
  /** Sent as it is: a form, a file, a text. */
  body?: BodyInit | null
  projectId?: string
  headers?: Record<string, string>
  signal?: AbortSignal
}

/** For uploads and streams: the answer comes back unread. */
export function makeRawFetch(fetchImpl: WebFetch | undefined = pageFetch()) {
  return async (
    path: string,
    { method = 'GET', body, projectId, headers, signal }: RawRequest = {},
  ): Promise<Response> => {
    validateApiPath(path)
    if (!fetchImpl) throw new Error(FETCH_MISSING)
    await assertSessionKept(path)
    return overConnection(
      fetchImpl(path, {
        method,
        headers: { ...headers, ...requestHeaders(path, method, { projectId }) },
        credentials: 'include',
        redirect: 'error',
        body,
        signal,
      }),
    )
  }
}

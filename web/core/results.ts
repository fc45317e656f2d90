import { asRecord, errorMessage, isRecord } from '@shared/values'
import { sessionChangedError, type WebResult } from '../transport/http-error'

export const ok = <Result>(result: Result) => ({ success: true as const, result })

/** What the host has refused keeps its code, by which pages know whether they may ask again. */
export function failed(error: unknown) {
  const code = refusingRecord(asRecord(error).details)?.code
  return {
    success: false as const,
    error: typeof error === 'string' ? error : errorMessage(error),
    ...(typeof code === 'string' && { code }),
  }
}

export const failure = ({ error }: WebResult & { ok: false }) => failed(error)

/** For a member whose account or team has changed under it. */
export const staleResult = () => failed(sessionChangedError())

export const required = (field: string) => failed(`${field} is required`)

/** What an answer says, without its envelope. */
export const dataOf = (body: unknown): unknown => (isRecord(body) && 'result' in body ? body.result : body)

export function sessionOf(body: unknown): unknown {
  const data = dataOf(body)
  return isRecord(data) && Object.hasOwn(data, 'session') ? data.session : data
}

/** The record of an answer that says that the request was refused, though it came with a good status. */
export function refusingRecord(data: unknown): Record<string, unknown> | undefined {
  return [data, dataOf(data)].filter(isRecord).find(({ success }) => success === false)
}

/** The fields of a member's request; a request that is no record has none. */
export const payloadObject = (request: unknown): Record<string, unknown> => ({ ...asRecord(request) })

/** Leaves out what is not given. */
export function queryString(values: Record<string, unknown>): string {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== null && value !== '')
  return new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
}

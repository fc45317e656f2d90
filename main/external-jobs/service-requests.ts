import { clockLeadOf } from '@main/support/clock-lead'
import { billingProjectHeaders } from '@shared/cloud/headers'
import type { PlanAExternalJobRequest } from '@shared/external-jobs/types'
import { asRecord, asText, isRecord, parseJson } from '@shared/values'
import { apiError, cancelledError, PlanASidecarError, responseMessage } from './errors'
import type { ServiceFetch } from './service-fetch'

export const JOBS_PATH = '/api/vq-web/canvas/external-jobs'

/** Whom a request is billed to. */
export type BillingScope = Pick<PlanAExternalJobRequest, 'projectId' | 'billingProjectId' | 'billingProjectName'>

export interface ServiceReply {
  status: number
  data: unknown
  /** The body was JSON. */
  parsed: boolean
}

interface ServiceRequestsOptions {
  /** The origin of the backend. */
  baseUrl: string
  fetchImpl: ServiceFetch
  headers(): Promise<Record<string, string>>
}

interface SendOptions {
  scope: BillingScope
  signal?: AbortSignal
}

export type ServiceRequests = ReturnType<typeof createServiceRequests>

/** The newest holder of the lease is another one. */
export function isLeaseSupersededError(error: unknown): boolean {
  return error instanceof PlanASidecarError && error.status === 409 && error.code === 'LEASE_SUPERSEDED'
}

/** The login of the web edition may only have expired. */
export function isRetryableStatus(status: number): boolean {
  return [401, 403, 408, 429].includes(status)
}

export function extractResult(data: unknown): unknown {
  return isRecord(data) && 'result' in data ? data.result : data
}

/** What external jobs ask of the web backend. Every failure is a `PlanASidecarError`. */
export function createServiceRequests({ baseUrl, fetchImpl, headers }: ServiceRequestsOptions) {
  let clockLeadMs = 0

  async function resolveHeaders({ projectId, billingProjectId, billingProjectName }: BillingScope) {
    const base = await headers().catch((error) => {
      throw apiError(error, { dispatched: false })
    })
    return {
      ...base,
      accept: 'application/json',
      'x-vq-protocol-version': '7',
      ...billingProjectHeaders(billingProjectId || projectId, billingProjectName),
    }
  }

  /** `window: null` keeps the runtime from holding a copy of the body for a redirect, which is refused anyway. */
  async function send(address: string, init: RequestInit): Promise<Response> {
    try {
      return await fetchImpl(address, { credentials: 'include', ...init, redirect: 'error', window: null })
    } catch (error) {
      throw apiError(error)
    }
  }

  async function readReply(response: Response): Promise<ServiceReply> {
    const { ok, status } = response
    clockLeadMs = clockLeadOf(response)
    const data = parseJson(await response.text().catch(() => ''))
    const parsed = data !== undefined
    if (ok) return { status, data, parsed }
    const { code, error } = asRecord(data)
    throw apiError(responseMessage(data, status), {
      status,
      code: asText(code) || asText(asRecord(error).code) || `HTTP_${status}`,
      parsed,
    })
  }

  return {
    send,
    /** By the clock of the backend, which gives out the leases. */
    now: () => Date.now() - clockLeadMs,
    async postForm(path: string, body: FormData, { scope, signal }: SendOptions): Promise<ServiceReply> {
      const init = { method: 'POST', headers: await resolveHeaders(scope), body, signal }
      return readReply(await send(baseUrl + path, init))
    },
    /** Asks `mayDispatch` at the last moment. */
    async postJson(
      path: string,
      body: object,
      { scope, signal, mayDispatch }: SendOptions & { mayDispatch?: () => boolean },
    ): Promise<ServiceReply> {
      const fields = { ...(await resolveHeaders(scope)), 'content-type': 'application/json' }
      if (signal?.aborted) throw apiError(signal.reason)
      if (mayDispatch?.() === false) throw cancelledError('External job was cancelled before commit dispatch')
      const init = { method: 'POST', headers: fields, body: JSON.stringify(body), signal }
      return readReply(await send(baseUrl + path, init))
    },
  }
}

import { isRecord, type UnknownRecord } from '@shared/values'

/** How a browser sends the request of a member that has no path of its own: its fields, beside the member's name. */
export function toActionBody(action: string, request: unknown): UnknownRecord {
  const isSpread = isRecord(request) && !('action' in request) && !('payload' in request)
  return isSpread ? { ...request, action } : { action, payload: request }
}

export function fromActionBody({ action: _, ...fields }: UnknownRecord): unknown {
  return 'payload' in fields || Object.keys(fields).length === 0 ? fields.payload : fields
}

// The sidecar's way to the host, and its log.
import type { FromSidecar, ToSidecar } from '@main/jimeng/protocol'
import { connectToHost } from '@main/support/utility-process'
import { sanitizeLog, withoutSecret } from '@shared/logging/redact'

export const host = connectToHost<FromSidecar, ToSidecar>()

/** A text of the service that may be logged or shown. The service may echo the SessionID without a key word. */
export const safeText = (text: string, sessionId: string) => sanitizeLog(withoutSecret(text, sessionId))

export const log = (line: string) => console.info(`[jimeng-local] ${line}`)

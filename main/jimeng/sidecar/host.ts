// The sidecar's way to the host, and its log.
import type { FromSidecar, ToSidecar } from '@main/jimeng/protocol'
import { connectToHost, type UtilityPort } from '@main/support/utility-process'
import { sanitizeLog, withoutSecret } from '@shared/logging/redact'

let host: UtilityPort<FromSidecar, ToSidecar> | undefined

/** For the sidecar's own script. Until then, as in unit tests, nothing is sent. */
export function listenToHost(listener: (message: ToSidecar) => void): void {
  host = connectToHost()
  host?.onMessage(listener)
}

export const sendToHost = (message: FromSidecar) => host?.send(message)

export const log = (line: string) => console.info(`[jimeng-local] ${line}`)

/** A text that may be logged or shown. The service may echo the SessionID without a key word. */
export const safeText = (text: string, sessionId: string) => sanitizeLog(withoutSecret(text, sessionId))

/*
 * Relays the errors that a page reports to its account's host.
 */
import { type WebFamily, webRoute } from './backend'

export function shellFamily(): WebFamily {
  return {
    routes: [
      webRoute('POST', '/telemetry/renderer-error', ({ relay, fields }) => relay('reportRendererError', fields)),
    ],
  }
}

import { sanitizeLog } from '@shared/logging/redact'
import { isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import type { CanvasProcess, ProcessExit } from './child-process'

const READY_TYPE = 'tidewren-canvas-ready'
const KEPT_CHARACTERS = 8192

export interface BackendReady {
  port: number
  workPort?: number
  mediaPort?: number
  version: string
}

export const exitText = ([code, signal]: ProcessExit) => `${code ?? 'unknown'}${signal ? `/${signal}` : ''}`

function readPort(value: unknown): number {
  if (typeof value !== 'number' || !Number.isInteger(value) || value < 1 || value > 65_535)
    throw new Error('砚舟画布 backend returned an invalid port')
  return value
}

const readOptionalPort = (value: unknown) => (value === undefined ? undefined : readPort(value))

function readReadyMessage(message: UnknownRecord): BackendReady {
  const port = readPort(message.port)
  const [workPort, mediaPort] = [message.workPort, message.mediaPort].map(readOptionalPort)
  const ports = [port, workPort, mediaPort].filter((value) => value !== undefined)
  if (new Set(ports).size < ports.length) throw new Error('砚舟画布 backend returned duplicate channel ports')
  const version = trimmedText(message.version)
  if (!version) throw new Error('砚舟画布 backend ready message has no version')
  return { port, workPort, mediaPort, version }
}

/** Nothing for a line that says something else. */
function readLine(line: string): BackendReady | undefined {
  try {
    const message: unknown = JSON.parse(line)
    return isRecord(message) && message.type === READY_TYPE ? readReadyMessage(message) : undefined
  } catch (error) {
    if (line.includes(READY_TYPE)) throw error
    return undefined
  }
}

/** Waits for the line in which the backend names its ports. */
export function waitForBackendReady(backend: CanvasProcess, timeoutMs: number): Promise<BackendReady> {
  return new Promise<BackendReady>((resolve, reject) => {
    let unfinishedLine = ''
    let errorOutput = ''

    function read(text: string): void {
      const lines = (unfinishedLine + text).split(/\r?\n/)
      unfinishedLine = (lines.pop() ?? '').slice(-KEPT_CHARACTERS)
      for (const line of lines) {
        const ready = readLine(line)
        if (ready) settle(() => resolve(ready))
      }
    }

    const listeners = [
      backend.onStdout((text) => {
        try {
          read(text)
        } catch (error) {
          settle(() => reject(error))
        }
      }),
      backend.onStderr?.((text) => {
        errorOutput = (errorOutput + text).slice(-KEPT_CHARACTERS)
      }),
      backend.onExit((...exit) => {
        const lastWords = sanitizeLog(errorOutput).trim()
        const reason = `砚舟画布 backend exited before ready (${exitText(exit)})${lastWords && `: ${lastWords}`}`
        settle(() => reject(new Error(reason)))
      }),
      backend.onError((error) => settle(() => reject(error))),
    ]
    const timer = setTimeout(() => {
      settle(() => reject(new Error('Timed out waiting for 砚舟画布 backend readiness')))
    }, timeoutMs)
    timer.unref()

    function settle(end: () => void): void {
      clearTimeout(timer)
      for (const unlisten of listeners) unlisten?.()
      end()
    }
  })
}

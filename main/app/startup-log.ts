import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { sanitizeLog } from '@shared/logging/redact'
import { nowIso } from '@shared/values'
import { APP_DATA_DIR_NAME } from './user-data'

export function writeStartupLog(appDataDir: string, message: string, error?: unknown): void {
  const detail = error instanceof Error ? (error.stack ?? error.message) : String(error)
  const entry = error === undefined ? message : `${message}\n${sanitizeLog(detail)}`
  try {
    mkdirSync(appDataDir, { recursive: true })
    appendFileSync(join(appDataDir, `${APP_DATA_DIR_NAME}-startup.log`), `[${nowIso()}] ${entry}\n`)
  } catch {
    // The log must never keep the studio from starting.
  }
}

import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { CredentialCipher } from '@desktop/types'
import { writePrivateFile } from '@main/support/atomic-file'
import type { JimengCredentialStatus } from '@shared/jimeng/status'
import { asRecord, asText, parseJson } from '@shared/values'
import { fingerprintSessionId } from './fingerprint'
import type { SessionCheck } from './protocol'

const STORAGE_VERSION = 1
const INVALID = 'SessionID 验证失败，请重新设置'

export interface ValidationOptions {
  /** A check that could not be made leaves a session valid that was valid before. */
  preserveValid?: boolean
}

export type JimengSessionStore = ReturnType<typeof createJimengSessionStore>

/** The SessionID, encrypted on disk, and what the last check said of it. */
export function createJimengSessionStore(userDataDir: string, credentials: CredentialCipher) {
  const path = join(userDataDir, 'jimeng-local', 'session.json')
  /** Only where nothing can be encrypted; it ends with the program. */
  let unstored: string | undefined
  let state: Omit<JimengCredentialStatus, 'configured'> = { valid: false, retryable: false }

  async function readStoredSessionId(): Promise<string | null> {
    if (unstored) return unstored
    try {
      const { version, encryptedSessionId } = asRecord(parseJson(await readFile(path, 'utf8')))
      if (version !== STORAGE_VERSION || !asText(encryptedSessionId)) return null
      return (await credentials.decrypt(asText(encryptedSessionId))) || null
    } catch {
      return null
    }
  }

  async function writeStoredSessionId(sessionId: string): Promise<void> {
    let encryptedSessionId: string
    try {
      encryptedSessionId = await credentials.encrypt(sessionId)
    } catch {
      unstored = sessionId
      return
    }
    const envelope = {
      version: STORAGE_VERSION,
      encryptedSessionId,
      validatedAt: new Date().toISOString(),
      fingerprint: fingerprintSessionId(sessionId),
    }
    await writePrivateFile(path, JSON.stringify(envelope, null, 2))
    unstored = undefined
  }

  return {
    readStoredSessionId,
    writeStoredSessionId,
    async clearStoredSessionId(): Promise<void> {
      unstored = undefined
      state = { valid: false, retryable: false }
      // The status goes on to say that a SessionID is there.
      await rm(path, { force: true }).catch(() => {})
    },
    updateValidationStatus(check: SessionCheck, { preserveValid = false }: ValidationOptions = {}): void {
      const { valid, credits, retryable = false, error, errorCode } = check
      if (valid) state = { valid, credits, retryable: false, validatedAt: new Date().toISOString() }
      else if (retryable && preserveValid && state.valid) state = { ...state, error, errorCode, retryable }
      else state = { ...state, valid, credits, error, errorCode, retryable }
    },
    getCredentialStatus(): JimengCredentialStatus {
      const configured = Boolean(unstored) || existsSync(path)
      return { ...state, configured, error: state.error || (configured && !state.valid ? INVALID : undefined) }
    },
  }
}

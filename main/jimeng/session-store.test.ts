import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { createJimengSessionStore } from './session-store'

const credentials = {
  keyStorage: async () => 'key-file' as const,
  encrypt: async (plain: string) => Buffer.from(plain).toString('base64'),
  decrypt: async (text: string) => Buffer.from(text, 'base64').toString(),
}
const INVALID = 'SessionID 验证失败，请重新设置'

it('keeps the SessionID encrypted, and its validity for this run alone', async () => {
  const folder = temporaryDirectory()
  const store = createJimengSessionStore(folder, credentials)
  await store.writeStoredSessionId('secret-session')
  const path = join(folder, 'jimeng-local', 'session.json')
  expect(readFileSync(path, 'utf8')).not.toContain('secret-session')
  expect(statSync(path).mode & 0o777).toBe(0o600)
  store.updateValidationStatus({ valid: true, credits: 80 })
  store.updateValidationStatus({ valid: false, retryable: true, error: '网络错误' }, { preserveValid: true })
  expect(store.getCredentialStatus()).toMatchObject({ valid: true, credits: 80, retryable: true, error: '网络错误' })

  const next = createJimengSessionStore(folder, credentials)
  expect(next.getCredentialStatus()).toMatchObject({ configured: true, valid: false, error: INVALID })
  await expect(next.readStoredSessionId()).resolves.toBe('secret-session')
  writeFileSync(path, readFileSync(path, 'utf8').replace('"version": 1', '"version": 2'))
  await expect(next.readStoredSessionId()).resolves.toBeNull()
  await next.clearStoredSessionId()
  expect(next.getCredentialStatus()).toMatchObject({ configured: false, valid: false, error: undefined })
})

it('holds a SessionID that cannot be encrypted in memory only', async () => {
  const folder = temporaryDirectory()
  const encrypt = () => Promise.reject(new Error('no key'))
  const store = createJimengSessionStore(folder, { ...credentials, encrypt })
  await store.writeStoredSessionId('secret-session')
  await expect(store.readStoredSessionId()).resolves.toBe('secret-session')
  expect(store.getCredentialStatus().configured).toBe(true)
  expect(createJimengSessionStore(folder, credentials).getCredentialStatus().configured).toBe(false)
})

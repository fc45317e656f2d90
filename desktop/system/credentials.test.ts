/*
 * Runs the credential cipher against a fake secret store in memory and a key file in a temporary
 * folder. Each test makes a further cipher over the same file, which has to find the key again
 * instead of remembering it.
 */
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { createCredentialCipher } from './credentials'

function createStore(locked: boolean) {
  let stored: string | undefined
  const store = {
    locked,
    // Looks at `store.locked`, not at the parameter, so that a test can lock the store midway.
    read: async () => (store.locked ? Promise.reject(new Error('locked')) : stored),
    async write(secret: string) {
      stored = secret
    },
  }
  return store
}

it('keeps its key in the system store, and does not replace it while the store is locked', async () => {
  const keyFile = join(temporaryDirectory(), 'key')
  const store = createStore(false)
  const first = createCredentialCipher(keyFile, store)
  // Both calls start before a key exists and must share one, or one of the texts could not be read
  // later.
  const sealed = await Promise.all([first.encrypt('令牌'), first.encrypt('令牌')])
  expect(await first.keyStorage()).toBe('system-store')

  const next = createCredentialCipher(keyFile, store)
  store.locked = true
  await expect(next.keyStorage()).rejects.toThrow()
  await expect(next.decrypt(sealed[0])).rejects.toThrow()
  await expect(next.encrypt('令牌')).rejects.toThrow('系统钥匙串已锁定')
  store.locked = false
  expect(await Promise.all(sealed.map(next.decrypt))).toEqual(['令牌', '令牌'])
  expect(existsSync(keyFile)).toBe(false)
})

it('falls back to a private key file, and refuses a changed text', async () => {
  const keyFile = join(temporaryDirectory(), 'key')
  const absent = { ...createStore(false), read: () => Promise.reject(new Error('Platform failure: DBus error')) }
  await expect(createCredentialCipher(undefined, absent).encrypt('令牌')).rejects.toThrow('没有可用的系统钥匙串')
  const sealed = await createCredentialCipher(keyFile, absent).encrypt('令牌')
  if (process.platform !== 'win32') expect(statSync(keyFile).mode & 0o777).toBe(0o600)

  const next = createCredentialCipher(keyFile, createStore(false))
  expect([await next.keyStorage(), await next.decrypt(sealed)]).toEqual(['key-file', '令牌'])
  // The sealed text has 12 + 16 + 6 = 34 bytes, so its last four characters hold one byte; `AAAA`
  // puts three there.
  await expect(next.decrypt(`${sealed.slice(0, -4)}AAAA`)).rejects.toThrow()
})

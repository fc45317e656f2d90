import { randomBytes, randomUUID } from 'node:crypto'
import { mkdir, open, readFile, rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { CredentialCipher } from '../types'
import { KEY_BYTES, seal, unseal } from './cipher'

/** One secret in the system's credential store. Both throw where there is no store, or it stays locked. */
interface StoredSecret {
  read(): Promise<string | null | undefined>
  write(secret: string): Promise<void>
}

export function systemSecret(service: string, account: string): StoredSecret {
  async function entry() {
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // Left to itself the library falls back to the kernel's key store, which a restart empties.
    return new AsyncEntry(service, account, { linux: { store: 'secret-service' } })
  }
  return {
    read: async () => (await entry()).getPassword(),
    write: async (secret) => (await entry()).setPassword(secret),
  }
}

/** The library has no codes. A store that is not there fails with "Platform failure". */
const LOCKED_STORE = /Couldn't access platform|\blocked\b|prompt (?:was )?dismissed/i

interface Key {
  bytes: Buffer
  storage: 'system-store' | 'key-file'
}

/**
 * The key is made when the first text is encrypted. A key file, once there, stays in use even if a store appears later.
 * Without a key file only the store serves.
 */
export function createCredentialCipher(keyFile: string | undefined, secret?: StoredSecret): CredentialCipher {
  let known: Key | undefined
  let making: Promise<Key> | undefined

  async function findKey(): Promise<Key | undefined> {
    if (known) return known
    const inFile = keyFile ? await readFile(keyFile).catch(() => undefined) : undefined
    if (inFile?.length === KEY_BYTES) return (known = { bytes: inFile, storage: 'key-file' })
    const inStore = Buffer.from((await secret?.read()) ?? '', 'base64')
    return inStore.length === KEY_BYTES ? (known = { bytes: inStore, storage: 'system-store' }) : undefined
  }

  async function findOrMakeKey(): Promise<Key> {
    const bytes = randomBytes(KEY_BYTES)
    try {
      const found = await findKey()
      if (found) return found
      await secret?.write(bytes.toString('base64'))
      if (secret) return (known = { bytes, storage: 'system-store' })
    } catch (error) {
      // A key file would stay in use for good, although the store is only waiting for its password.
      if (LOCKED_STORE.test(String(error))) throw new Error('系统钥匙串已锁定，请解锁后重试。', { cause: error })
      // No store on this machine: the key file serves.
    }
    if (!keyFile) throw new Error('没有可用的系统钥匙串')
    await writeKeyFile(keyFile, bytes)
    return (known = { bytes, storage: 'key-file' })
  }

  /** Reading never makes a key: a store that is locked now may open later, and a key file may be put back. */
  async function existingKey(): Promise<Key> {
    const found = await findKey()
    if (!found) throw new Error('找不到用于解密凭据的密钥')
    return found
  }

  const key = () => (making ??= findOrMakeKey().finally(() => (making = undefined)))
  return {
    keyStorage: async () => (await existingKey()).storage,
    encrypt: async (plain) => seal((await key()).bytes, plain),
    decrypt: async (encrypted) => unseal((await existingKey()).bytes, encrypted),
  }
}

async function writeKeyFile(path: string, bytes: Buffer) {
  const temporary = `${path}.${randomUUID()}.tmp`
  await mkdir(dirname(path), { recursive: true })
  const file = await open(temporary, 'wx', 0o600)
  try {
    await file.writeFile(bytes)
    await file.sync()
  } finally {
    await file.close()
  }
  await rename(temporary, path)
}

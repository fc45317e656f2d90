// A loopback port is open to every user of the machine. This key tells the author's programs from theirs.
import { createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import { linkSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { errorCode } from '@shared/values'
import { systemUserFolder } from './private-folder'

export const LOCAL_PROOF_HEADER = 'x-vq-local-proof'

/** A statement names what it is good for and the port, so that a stranger who hears it can use it nowhere else. */
type Statement = readonly [purpose: string, port: number, ...facts: string[]]

function readOrMakeKey(): Buffer {
  const file = join(systemUserFolder(), 'local-cloud.key')
  try {
    return readFileSync(file)
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error
  }
  const temporary = `${file}.${randomUUID()}.tmp`
  try {
    writeFileSync(temporary, randomBytes(32), { mode: 0o600, flush: true })
    // Unlike a rename, this leaves the key of a program that was quicker.
    linkSync(temporary, file)
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error
  } finally {
    rmSync(temporary, { force: true })
  }
  return readFileSync(file)
}

export function proveLocally(...statement: Statement): string {
  return createHmac('sha256', readOrMakeKey()).update(JSON.stringify(statement)).digest('hex')
}

export function isLocalProof(proof: unknown, ...statement: Statement): boolean {
  const [given, expected] = [Buffer.from(String(proof)), Buffer.from(proveLocally(...statement))]
  return given.length === expected.length && timingSafeEqual(given, expected)
}

/** A proof that holds for a while. */
export function signUntil(expires: number, ...statement: Statement): string {
  return `${expires}.${proveLocally(...statement, String(expires))}`
}

export function isSigned(signed: string, ...statement: Statement): boolean {
  const [expires = '', proof] = signed.split('.')
  return Number(expires) > Date.now() && isLocalProof(proof, ...statement, expires)
}

/** Where a local cloud proves who it is. */
export const IDENTITY_PATH = '/api/local-cloud/identity'

/** The name of the key in the address of the browser edition. */
export const ACCESS_KEY = 'key'

const addressWith = (cloudUrl: string, key: string) => `${cloudUrl}/?${new URLSearchParams({ [ACCESS_KEY]: key })}`
const portOf = (cloudUrl: string) => Number(new URL(cloudUrl).port)

export const accessKey = (port: number) => proveLocally('web', port)

/** Where the browser edition of a cloud on this machine begins. Whoever reads the address may make accounts. */
export const webAddress = (cloudUrl: string) => addressWith(cloudUrl, accessKey(portOf(cloudUrl)))

const PASSING_MS = 120_000

/** As that, for a command line, which every user of the machine can read: it leads there once. */
export function passingWebAddress(cloudUrl: string): string {
  const code = randomUUID()
  return addressWith(cloudUrl, `${code}.${signUntil(Date.now() + PASSING_MS, 'web-once', portOf(cloudUrl), code)}`)
}

export const webSessionCookie = (port: number) => `vq_web_session_${port}`

import { cpSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createCredentialCipher } from '@desktop/system/credentials'
import { startLocalCloud } from '@local-cloud/start'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AUTHOR, startSignedIn } from '../testing'
import { SESSION_FILES } from './files'

const DRAMA_TEAM = { activeOrganizationId: 'org-local', activeTeamId: 'team-drama' }

async function startWithFiles() {
  const setup = await startSignedIn()
  const path = (file: keyof typeof SESSION_FILES) => join(setup.directory, SESSION_FILES[file])
  const read = (file: keyof typeof SESSION_FILES) => readFileSync(path(file), 'utf8')
  const afterRestart = () => setup.startClient().getDuskmerePublicSession()
  return { ...setup, path, read, afterRestart }
}

test('a session survives a restart in private files that hold no token in the clear', async () => {
  const { client, session, directory, afterRestart } = await startWithFiles()
  const { accessToken, refreshToken } = await client.ensureDuskmereSession()
  const files = readdirSync(directory).map((name) => join(directory, name))
  const exposed = JSON.stringify(session) + files.map((file) => readFileSync(file, 'utf8'))
  expect(exposed).not.toContain(accessToken)
  expect(exposed).not.toContain(refreshToken)
  if (process.platform !== 'win32')
    expect(new Set(files.map((file) => statSync(file).mode & 0o777))).toEqual(new Set([0o600]))
  expect(await afterRestart()).toEqual(session)
})

test.each(['torn', 'missing', 'stale'])('a %s primary file is restored from the backup', async (damage) => {
  const { client, path, read, afterRestart } = await startWithFiles()
  const old = read('primary')
  await client.setDuskmereActiveScope(DRAMA_TEAM)
  if (damage === 'missing') rmSync(path('primary'))
  else writeFileSync(path('primary'), damage === 'torn' ? old.slice(0, 50) : old)
  expect(await afterRestart()).toMatchObject(DRAMA_TEAM)
  expect(read('primary')).toBe(read('backup'))
})

test('a sign-out hides a leftover file, also one that could not be decrypted at the time', async () => {
  const { client, session, credentials, path, read, afterRestart } = await startWithFiles()
  await client.setDuskmereActiveScope(DRAMA_TEAM)
  const leftover = read('primary')
  const locked = vi.spyOn(credentials, 'decrypt').mockRejectedValue(new Error('locked'))
  await client.logoutDuskmere()
  locked.mockRestore()
  writeFileSync(path('primary'), leftover)
  expect(await afterRestart()).toBeNull()

  const next = await client.loginDuskmere(AUTHOR)
  expect(next.deviceId).not.toBe(session.deviceId)
  expect(await afterRestart()).toEqual(next)
})

test('a malformed marker hides the session but does not prevent a sign-in', async () => {
  const { path, startClient, afterRestart } = await startWithFiles()
  writeFileSync(path('marker'), '{"version":')
  expect(await afterRestart()).toBeNull()
  const session = await startClient().loginDuskmere(AUTHOR)
  expect(await afterRestart()).toEqual(session)
})

test('a plain legacy file is read and encrypted at once', async () => {
  const { client, session, path, read, afterRestart } = await startWithFiles()
  const stored = await client.ensureDuskmereSession()
  rmSync(path('backup'))
  writeFileSync(path('primary'), JSON.stringify({ ...stored, activeTeamId: 'a team it has left' }))
  expect(await afterRestart()).toEqual(session)
  expect(read('primary')).not.toContain(stored.refreshToken)
  expect(await afterRestart()).toEqual(session)
})

test('a locked credential store is no sign-out: nothing is lost, and reading backs off', async () => {
  const { client, cloud, session, credentials, read, startClient } = await startWithFiles()
  const before = read('primary')
  const decrypt = vi.spyOn(credentials, 'decrypt').mockRejectedValue(new Error('locked'))
  vi.spyOn(credentials, 'encrypt').mockRejectedValue(new Error('locked'))
  await expect(client.loginDuskmere(AUTHOR)).rejects.toMatchObject({ code: 'AUTH_SESSION_STORAGE_UNAVAILABLE' })
  await cloud.expireAccessTokens()
  await expect(client.fetchDuskmereMe()).rejects.toThrow('本地登录凭据暂时无法读取，请稍后重试。')
  expect(read('primary')).toBe(before)

  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const restarted = startClient()
  await expect(restarted.ensureDuskmereSession()).rejects.toThrow(/^请先登录砚舟写作账号。$/)
  decrypt.mockRestore()
  expect(await restarted.getDuskmerePublicSession()).toBeNull()
  vi.advanceTimersByTime(1000)
  expect(await restarted.getDuskmerePublicSession()).toEqual(session)
})

test('session files restored without their key ask for a sign-in, and work again once the key is back', async () => {
  const { directory, startClient } = await startWithFiles()
  const keyFile = join(directory, 'key')
  const start = () => startClient({ credentials: createCredentialCipher(keyFile) })
  const session = await start().loginDuskmere(AUTHOR)
  const key = readFileSync(keyFile)
  rmSync(keyFile)
  await expect(start().ensureDuskmereSession()).rejects.toMatchObject({ authReason: 'encryption-unavailable' })
  writeFileSync(keyFile, key, { flag: 'wx' })
  expect(await start().getDuskmerePublicSession()).toEqual(session)

  rmSync(keyFile)
  const next = await start().loginDuskmere(AUTHOR)
  expect(await start().getDuskmerePublicSession()).toEqual(next)
})

test('a copy of the data folder signs in as a device of its own, and a folder that is moved stays signed in', async () => {
  const { session, directory, startClient } = await startWithFiles()
  const [copy, moved] = [temporaryDirectory(), join(temporaryDirectory(), 'moved')]
  cpSync(directory, copy, { recursive: true })
  const twin = startClient({ directory: copy })
  await expect(twin.ensureDuskmereSession()).rejects.toThrow(/^请先登录砚舟写作账号。$/)
  const { user, deviceId } = await twin.loginDuskmere(AUTHOR)
  expect(user).toEqual(session.user)
  expect(deviceId).not.toBe(session.deviceId)
  expect(await startClient({ directory: copy }).getDuskmerePublicSession()).toMatchObject({ deviceId })

  renameSync(directory, moved)
  expect(await startClient({ directory: moved }).getDuskmerePublicSession()).toEqual(session)
})

test('a session follows the local cloud to a new port, and ends when that cloud does not know it', async () => {
  const { cloud, startClient } = await startWithFiles()
  const fresh = await startLocalCloud()
  onTestFinished(fresh.stop)
  expect(await startClient({ defaultBaseUrl: fresh.url }).fetchDuskmereMe()).toMatchObject({ cloudBaseUrl: cloud.url })
  const client = startClient({ defaultBaseUrl: fresh.url, hasOwnCloud: true })
  await expect(client.fetchDuskmereMe()).rejects.toMatchObject({ code: 'AUTH_SESSION_EXPIRED' })
  expect(await client.loginDuskmere(AUTHOR)).toMatchObject({ cloudBaseUrl: fresh.url })
})

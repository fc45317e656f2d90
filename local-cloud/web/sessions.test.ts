/*
 * Checks for whom a browser's session holds, against real databases in temporary directories and
 * without a server. Each test opens a session for account `a`, builds the headers of its page from
 * the cookie and page key it got, and asks `accountIdOf` again under other conditions: first for
 * other users of the machine, then with the data directory gone and back.
 */
import { cpSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { accessKey } from '@main/support/local-cloud-key'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { ACCESS_KEY_HEADER, PAGE_KEY_HEADER } from '@shared/web-edition/page-proof'
import { expect, onTestFinished, test } from 'vitest'
import { openSyncDatabase } from '../sync/database'
import { createWebSessions, mayRegister } from './sessions'

test('what a page tells a stranger on the port of a cloud that has ended is of no use to another user', () => {
  const db = openDatabase(join(temporaryDirectory(), 'cloud.db'))
  onTestFinished(() => void db.close())
  const { open, accountIdOf } = createWebSessions(db)
  // With a peer user given, the token begins with `u1000-`, which later tells its owner.
  const { cookie, pageKey } = open('a', { port: 1, peerUser: 1000 })
  // A browser sends back `name=value` only, without the attributes after the first semicolon.
  const headers = { cookie: cookie.split(';')[0], [PAGE_KEY_HEADER]: pageKey }
  const request = { method: 'GET', path: '/api/vq-web/workspace', port: 1, query: new URLSearchParams(), headers }
  const seenBy = (peerUser?: number) => accountIdOf({ ...request, peerUser })
  // Where the system tells no user, the owner in the token cannot be compared, and the page key
  // decides.
  expect([seenBy(1000), seenBy(1001), seenBy(undefined)]).toEqual(['a', undefined, 'a'])

  const own = process.getuid!()
  const withAccess = { ...request, headers: { [ACCESS_KEY_HEADER]: accessKey(1) } }
  // `mayRegister` compares with the user of this very process, so `own + 1` is surely another.
  const rights = [own, own + 1, undefined].map((peerUser) => mayRegister({ ...withAccess, peerUser }))
  expect(rights).toEqual([true, false, true])
})

test.skipIf(process.platform === 'win32')('a browser stays signed in over a disk that was pulled out', () => {
  const dataDir = join(temporaryDirectory(), 'cloud')
  mkdirSync(dataDir)
  const db = openSyncDatabase(dataDir)
  onTestFinished(() => void db.close())
  const { open, accountIdOf } = createWebSessions(db)
  const { cookie, pageKey } = open('a', { port: 1, peerUser: undefined })
  const headers = { cookie: cookie.split(';')[0], [PAGE_KEY_HEADER]: pageKey }
  const query = new URLSearchParams()
  const visit = () => accountIdOf({ method: 'GET', path: '/', port: 1, query, headers, peerUser: undefined })
  expect(visit()).toBe('a')
  renameSync(dataDir, `${dataDir}-away`)
  expect(visit).toThrow('磁盘已断开')
  // A copy makes new files, which a handle still open on the moved ones does not reach.
  cpSync(`${dataDir}-away`, dataDir, { recursive: true })
  expect(visit()).toBe('a')
})

import { join } from 'node:path'
import { accessKey } from '@main/support/local-cloud-key'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { ACCESS_KEY_HEADER, PAGE_KEY_HEADER } from '@shared/web-edition/page-proof'
import { expect, onTestFinished, test } from 'vitest'
import { createWebSessions, mayRegister } from './sessions'

test('what a page tells a stranger on the port of a cloud that has ended is of no use to another user', () => {
  const db = openDatabase(join(temporaryDirectory(), 'cloud.db'))
  onTestFinished(() => void db.close())
  const { open, accountIdOf } = createWebSessions(db)
  const { cookie, pageKey } = open('a', { port: 1, peerUser: 1000 })
  const headers = { cookie: cookie.split(';')[0], [PAGE_KEY_HEADER]: pageKey }
  const request = { method: 'GET', path: '/api/vq-web/workspace', port: 1, query: new URLSearchParams(), headers }
  const seenBy = (peerUser?: number) => accountIdOf({ ...request, peerUser })
  expect([seenBy(1000), seenBy(1001), seenBy(undefined)]).toEqual(['a', undefined, 'a'])

  const own = process.getuid!()
  const withAccess = { ...request, headers: { [ACCESS_KEY_HEADER]: accessKey(1) } }
  const rights = [own, own + 1, undefined].map((peerUser) => mayRegister({ ...withAccess, peerUser }))
  expect(rights).toEqual([true, false, true])
})

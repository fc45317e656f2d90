/*
 * Checks how one `Set-Cookie` line becomes a cookie or nothing, then the round trip of cookies
 * between a partition in memory and a real HTTP server on the loopback address. The server records
 * the `cookie` header of each request, so the last assertion reads the whole exchange from `seen`.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { createMemoryPartition } from './memory/memory-partition'
import { fetchInPartition, parseSetCookie } from './partition-fetch'

it.each([
  ['a=1', { domain: 'www.site.test', path: '/api', hostOnly: true, sameSite: 'unspecified' }],
  [
    'a=b=c; Domain=Site.test; Path=/; Secure; HttpOnly; SameSite=None',
    { value: 'b=c', domain: '.site.test', path: '/' },
  ],
  ['a=1; Max-Age=10; Expires=Thu, 01 Jan 1970 00:00:00 GMT', { expirationDate: 1010 }],
  ['a=; Expires=Thu, 01 Jan 1970 00:00:00 GMT', { expirationDate: 1 }],
  ['a=1; Domain=other.test', undefined],
  ['a=1; Domain=sub.www.site.test', undefined],
  ['=1', undefined],
])('reads the cookie %s', (line, expected) => {
  // With the clock at 1,000,000 ms, `Max-Age=10` gives (1,000,000 + 10 × 1000) / 1000 = 1010
  // seconds and wins over the `Expires` beside it.
  const cookie = parseSetCookie(line, new URL('https://www.site.test/api/login'), 1_000_000)
  if (expected) expect(cookie).toMatchObject(expected)
  else expect(cookie).toBeUndefined()
})

it("sends the partition's cookies and takes what the answer sets or takes back", async () => {
  const seen: (string | undefined)[] = []
  const server = createServer(({ headers, url }, response) => {
    seen.push(headers.cookie)
    if (url === '/away') return response.writeHead(302, { location: '/' }).end()
    response.setHeader('set-cookie', url === '/out' ? 'login=; Max-Age=0; Path=/' : 'login=1; HttpOnly; Path=/').end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const partition = createMemoryPartition('site')
  await partition.hold()

  for (const path of ['/in', '/out', '/']) await fetchInPartition(partition, origin + path)
  await expect(fetchInPartition(partition, `${origin}/away`)).rejects.toThrow()
  // `/in` goes out bare, `/out` carries the login and takes it back, `/` goes out bare but sets it
  // anew, and `/away` carries it before the redirect fails the fetch.
  expect(seen).toEqual([undefined, 'login=1', undefined, 'login=1'])
})

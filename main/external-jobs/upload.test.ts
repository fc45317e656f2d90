import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import type { PlanAOutboxEntry } from './outbox-entry'
import { createServiceRequests } from './service-requests'
import { createUpload } from './upload'

const BASE = 'https://web.example'
const SIZE = 33 * 1024 * 1024

interface Sent {
  method: string
  address: string
  action: string
  headers: Headers
}

/** Uploads a large video to a backend that answers "prepare" with this. */
async function upload(prepared: Response) {
  const outputPath = join(temporaryDirectory(), 'clip.mp4')
  writeFileSync(outputPath, '')
  truncateSync(outputPath, SIZE)
  const sent: Sent[] = []
  const service = createServiceRequests({
    baseUrl: BASE,
    headers: async () => ({ origin: BASE }),
    async fetchImpl(address, { method = '', body, headers } = {}) {
      const action = typeof body === 'string' ? JSON.parse(body).action : body instanceof FormData ? 'form' : 'bytes'
      sent.push({ method, address, action, headers: new Headers(headers) })
      return action === 'prepare' ? prepared : Response.json({ result: { mediaId: ` from-${action} ` } })
    },
  })
  const sendOutput = createUpload({ service, baseUrl: BASE, sha256: async () => 'digest' })
  const entry = { outputPath, projectId: 'p', mimeType: 'video/mp4', byteSize: SIZE, sha256: 'digest' }
  const result = sendOutput(entry as PlanAOutboxEntry, new AbortController().signal)
  return { mediaId: await result.catch((error: Error) => error.message), sent }
}

it('sends a large video straight to the storage, without the cookies of anybody', async () => {
  const { mediaId, sent } = await upload(
    Response.json({
      signedUrl: 'https://storage.example/put?sig=1',
      finalizeUrl: '/api/done?x=1',
      uploadHeaders: { COOKIE: 'a=b', 'Proxy-Authorization': 'c', 'x-acl': 'private', size: 5 },
    }),
  )
  expect(mediaId).toBe('from-complete')
  expect(sent.map(({ method, address, action }) => [method, address, action])).toEqual([
    ['POST', `${BASE}/api/vq-web/assets/upload`, 'prepare'],
    ['PUT', 'https://storage.example/put?sig=1', 'bytes'],
    ['POST', `${BASE}/api/done?x=1`, 'complete'],
  ])
  expect(Object.fromEntries(sent[1]!.headers)).toEqual({ 'content-type': 'video/mp4', 'x-acl': 'private' })
})

it.each([
  ['a backend without large uploads', new Response('{}', { status: 405 }), 'from-form', 2],
  ['an offer without an address', Response.json({}), 'from-form', 2],
  ['a file that the backend has', Response.json({ mediaId: 'known' }), 'known', 1],
  [
    'a plain address',
    Response.json({ uploadUrl: 'http://s.example' }),
    'Server returned an unsafe signed upload URL',
    1,
  ],
  [
    'a completion elsewhere',
    Response.json({ uploadUrl: 'https://s.example', completeUrl: 'https://s.example/done' }),
    'Server returned an untrusted media verification URL',
    1,
  ],
  ['a backend that fails', Response.json({ error: { message: 'full', code: 'X' } }, { status: 500 }), 'full', 1],
])('knows what to do with %s', async (_, prepared, expected, requests) => {
  const { mediaId, sent } = await upload(prepared)
  expect(mediaId).toBe(expected)
  expect(sent).toHaveLength(requests)
})

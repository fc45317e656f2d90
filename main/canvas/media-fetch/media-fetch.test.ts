import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { describe, expect, test } from 'vitest'
import { isPublicManagedReferenceAddress, pinnedLookup } from './addresses'
import { downloadManagedCanvasMediaAsBuffer, downloadManagedCanvasMediaToFile } from './download'
import { normalizeManagedCanvasReferenceImages } from './reference-images'
import { openManagedCanvasMediaStream } from './stream'
import { createTestInternet, type RemoteMedium } from './testing'

const PNG = Buffer.from('\x89PNG\r\n\x1a\n and so on', 'latin1')
const JPEG = Buffer.from('\xff\xd8\xff and so on', 'latin1')
const URL_A = 'https://media.example/a'
const png: RemoteMedium = { headers: { 'content-type': 'Image/PNG; q=1' }, body: PNG }
const mp4 = (body: RemoteMedium['body'], headers = {}) => ({
  headers: { 'content-type': 'video/mp4', ...headers },
  body,
})
const redirect = (location: string): RemoteMedium => ({ status: 302, headers: { location } })

const read = (internet: ReturnType<typeof createTestInternet>, source = URL_A, maxBytes?: number) =>
  downloadManagedCanvasMediaAsBuffer(source, 'image', { dependencies: internet, maxBytes })

test.each([
  ['8.8.8.8', true],
  ['100.63.255.255', true],
  ['100.64.0.0', false],
  ['100.127.255.255', false],
  ['172.31.0.1', false],
  ['198.17.255.255', true],
  ['198.19.255.255', false],
  ['255.255.255.255', false],
  ['::ffff:8.8.8.8', true],
  ['::ffff:127.0.0.1', false],
  ['[::ffff:7f00:1]', false],
  ['::8.8.8.8', false],
  ['64:ff9b::8.8.8.8', false],
  ['::1', false],
  ['fe80::1%eth0', false],
  ['fc00::1', false],
  ['2a00:1450::1', true],
  ['2001:db8::1', false],
  ['2002:7f00:1::', false],
  ['1::2::3', false],
  ['0x7f.1', false],
  ['', false],
])('the address "%s" is public: %s', (address, isPublic) => {
  expect(isPublicManagedReferenceAddress(address)).toBe(isPublic)
})

test('a connection can resolve its host to the checked addresses only', () => {
  const pins = [
    { address: '2a00:1450::1', family: 6 },
    { address: '8.8.8.8', family: 4 },
  ] as const
  const resolve = (addresses: typeof pins | [], options: object) => {
    const answer: unknown[] = []
    pinnedLookup(addresses)('ignored.example', options, (...values) => void answer.push(...values))
    return answer
  }
  expect(resolve(pins, { all: true })).toEqual([null, pins])
  expect(resolve(pins, { family: 4 })).toEqual([null, '8.8.8.8', 4])
  expect(resolve([], {})[0]).toMatchObject({ code: 'ENOTFOUND' })
})

describe('an address that must not be opened', () => {
  const inside = {
    'inside.example': [
      { address: '8.8.8.8', family: 4 as const },
      { address: '10.0.0.1', family: 4 as const },
    ],
  }
  test.each([
    ['not a url', 'URL_INVALID'],
    ['http://media.example/a', 'HTTPS_REQUIRED'],
    ['https://lin@media.example/a', 'CREDENTIALS_REJECTED'],
    ['https://media.example:8443/a', 'PORT_REJECTED'],
    ['https://api.localhost/a', 'HOST_REJECTED'],
    ['https://[::1]/a', 'NON_PUBLIC_ADDRESS'],
    ['https://2130706433/a', 'NON_PUBLIC_ADDRESS'],
    ['https://inside.example/a', 'NON_PUBLIC_ADDRESS'],
  ])('%s', async (address, code) => {
    const internet = createTestInternet({ [URL_A]: redirect(address) }, inside)
    await expect(read(internet, address)).rejects.toThrow(`MANAGED_REFERENCE_${code}`)
    expect(internet.requests).toEqual([])
    // A server may not lead there either. A text that is no address is a relative one here.
    if (code === 'URL_INVALID') return
    await expect(read(internet)).rejects.toThrow(`MANAGED_REFERENCE_${code}`)
    expect(internet.requests).toMatchObject([{ cancelled: true }])
  })
})

test('five redirects are followed, and no sixth', async () => {
  const chain = (length: number) => {
    const hops = Array.from({ length }, (_, hop) => [`https://media.example/${hop}`, redirect(`/${hop + 1}`)] as const)
    return createTestInternet({ ...Object.fromEntries(hops), [`https://media.example/${length}`]: png })
  }
  expect(await read(chain(5), 'https://media.example/0')).toEqual({ bytes: PNG, mimeType: 'image/png' })
  await expect(read(chain(6), 'https://media.example/0')).rejects.toThrow('MANAGED_REFERENCE_REDIRECT_LIMIT')
})

test.each<[string, RemoteMedium, string]>([
  ['an error page', { ...png, status: 404 }, 'HTTP_404'],
  ['another type', { ...png, headers: { 'content-type': 'image/svg+xml' } }, 'MIME_REJECTED'],
  ['no image in truth', { ...png, body: '<svg/>' }, 'IMAGE_SIGNATURE_INVALID'],
  ['a declared size above the cap', { ...png, headers: { ...png.headers, 'content-length': '999' } }, 'TOO_LARGE'],
  ['an odd size', { ...png, headers: { ...png.headers, 'content-length': '1e2' } }, 'CONTENT_LENGTH_INVALID'],
  [
    'more than it declared',
    { ...png, body: Buffer.alloc(101, PNG), headers: { ...png.headers, 'content-length': '9' } },
    'TOO_LARGE',
  ],
  ['nothing', { ...png, body: '' }, 'EMPTY'],
])('a server that sends %s is refused and hung up on', async (_what, medium, code) => {
  const internet = createTestInternet({ [URL_A]: medium })
  await expect(read(internet, URL_A, 100)).rejects.toThrow(`MANAGED_REFERENCE_${code}`)
  expect(internet.requests).toMatchObject([{ cancelled: true }])
})

test.each([
  ['image', 'application/octet-stream', PNG, 'image/png'],
  ['image', 'image/jpg', JPEG, 'image/jpeg'],
  ['audio', 'binary/octet-stream', 'ID3 and so on', 'audio/mpeg'],
  ['audio', 'audio/x-wav', 'RIFF', 'audio/wav'],
  ['audio', 'application/octet-stream', '<html>', undefined],
] as const)('%s from a store that calls it %s is taken by what it is', async (kind, type, body, mimeType) => {
  const dependencies = createTestInternet({ [URL_A]: { headers: { 'content-type': type }, body } })
  const medium = downloadManagedCanvasMediaAsBuffer(URL_A, kind, { dependencies })
  await (mimeType
    ? expect(medium).resolves.toMatchObject({ mimeType })
    : expect(medium).rejects.toThrow('MANAGED_REFERENCE_MIME_REJECTED'))
})

test('a stream passes ranges through, and ends when it grows too large', async () => {
  const open = (medium: RemoteMedium) =>
    openManagedCanvasMediaStream(URL_A, {
      kind: 'video',
      maxBytes: 5,
      dependencies: createTestInternet({ [URL_A]: medium }),
    })
  const part = await open({ ...mp4('abc', { 'content-range': 'bytes 0-2/5' }), status: 206 })
  expect([part.status, String((await part.body[Symbol.asyncIterator]().next()).value)]).toEqual([206, 'abc'])
  expect((await open({ status: 416, headers: { 'content-range': 'bytes */5' } })).status).toBe(416)
  await expect(open({ ...mp4('abc', { 'content-range': 'bytes 0-2/6' }), status: 206 })).rejects.toThrow('TOO_LARGE')
  await expect(open({ ...mp4(''), status: 204 })).rejects.toThrow('MANAGED_REFERENCE_HTTP_204')

  const endless = await open(mp4('abcdef'))
  await expect(endless.body[Symbol.asyncIterator]().next()).rejects.toThrow('MANAGED_REFERENCE_TOO_LARGE')
})

test('a video goes to its file, which a failure never leaves behind', async () => {
  const file = join(temporaryDirectory(), 'result.mp4')
  async function* broken() {
    yield Buffer.from('abc')
    throw new Error('ECONNRESET')
  }
  const save = (medium: RemoteMedium, progress: unknown[] = []) => {
    writeFileSync(file, 'of an earlier try')
    return downloadManagedCanvasMediaToFile(URL_A, file, {
      dependencies: createTestInternet({ [URL_A]: medium }),
      onProgress: (...values) => void progress.push(values),
    })
  }
  const progress: unknown[] = []
  expect(await save(mp4('abc', { 'content-length': '3' }), progress)).toEqual({ byteLength: 3, mimeType: 'video/mp4' })
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['abc', 0o600])
  expect(progress).toEqual([
    [0, 3],
    [3, 3],
  ])
  for (const [medium, message] of [
    [mp4('abc', { 'content-length': '4' }), 'MANAGED_REFERENCE_INCOMPLETE'],
    [mp4(broken()), 'ECONNRESET'],
    [{ status: 403 }, 'MANAGED_REFERENCE_HTTP_403'],
  ] as const) {
    await expect(save(medium)).rejects.toThrow(message)
    expect(existsSync(file)).toBe(false)
  }
})

test('reference images become data URLs of their true type, one after the other', async () => {
  const internet = createTestInternet({ [URL_A]: png })
  const dataUrl = (bytes: Buffer, type: string) => `data:image/${type};base64,${bytes.toString('base64')}`
  const sources = [' ', dataUrl(JPEG, 'png'), null, ` ${URL_A} `]
  expect(await normalizeManagedCanvasReferenceImages(sources, internet)).toEqual([
    dataUrl(JPEG, 'jpeg'),
    dataUrl(PNG, 'png'),
  ])
  for (const [source, code] of [
    ['data:image/png;base64,AA\nAA', 'DATA_URL_INVALID'],
    ['data:image/svg+xml;base64,AAAA', 'DATA_URL_INVALID'],
    [dataUrl(Buffer.alloc(50 * 1024 * 1024 + 1, PNG), 'png'), 'TOO_LARGE'],
  ]) {
    await expect(normalizeManagedCanvasReferenceImages([source])).rejects.toThrow(`MANAGED_REFERENCE_${code}`)
  }
})

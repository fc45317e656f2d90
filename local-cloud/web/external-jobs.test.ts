/*
 * Tests external jobs together with the uploaded media that they commit, on an in-memory database
 * and a temporary directory. One backend outlives the handlers: a further open() builds new ones
 * over the same database and folder, which stands for a restart. Handlers are called directly with
 * stubbed requests, and the tests look at what reaches the stubbed answer. The first test takes a
 * job through claim, takeover, commit and cancel, the second an upload up to the end of its
 * project.
 */
import { createHash } from 'node:crypto'
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { asRecord, type UnknownRecord } from '@shared/values'
import { waitFor } from '@tests/waits'
import { expect, it, vi } from 'vitest'
import type { Account } from '../state'
import type { WebBackend, WebHandler } from './backend'
import { createExternalJobs } from './external-jobs'
import { createUploadedMedia } from './uploaded-media'

const NODE = { projectId: 'p1', nodeId: 'n1' }
const sha256Of = (text: string) => createHash('sha256').update(text).digest('hex')
const authorA = { id: 'a1' } as Account

async function openBackend() {
  const dataDir = temporaryDirectory()
  // projectEnds starts empty. Stores add their clean-up functions to it when open() creates them,
  // and the second test runs these by hand.
  const backend = { dataDir, db: openDatabase(':memory:'), projectEnds: [] } as unknown as WebBackend

  async function ask(handle: WebHandler | undefined, request: object) {
    const json = vi.fn()
    // The request is spread last, so an upload can replace the empty list of files. A refusal
    // comes out as a rejected promise.
    await handle?.({ account: authorA, files: [], answer: { json }, ...request } as never)
    return asRecord(asRecord(json.mock.lastCall?.[0]).result)
  }
  /** As the cloud has it after a restart, too. */
  function open() {
    const media = createUploadedMedia(backend)
    const { family, switches } = createExternalJobs(backend, media)
    const actions = family.actions?.['/canvas/external-jobs']
    const act = (action: string, fields: UnknownRecord = {}) =>
      ask(actions?.[action], { fields: { ...NODE, ...fields } })
    return { media, switches, act }
  }
  async function upload(media: ReturnType<typeof createUploadedMedia>, text: string, fields: UnknownRecord = {}) {
    const path = join(dataDir, 'upload')
    await writeFile(path, text)
    // The hash fits the text unless `fields` names another, which is how a broken upload is
    // feigned.
    const sent = { projectId: 'p1', mimeType: 'video/mp4', sha256: sha256Of(text), ...fields }
    return ask(media.receive, { files: [{ path }], fields: sent })
  }
  async function read({ route }: ReturnType<typeof createUploadedMedia>, id: unknown, request: object = {}) {
    // Drains the content as a real answer would, so that a read yields the status and the whole
    // text.
    const stream = vi.fn(async (status: number, _type: string, content: AsyncIterable<Uint8Array>) => [
      status,
      String(await buffer(content)),
    ])
    const query = new URLSearchParams({ projectId: 'p1' })
    await route.handle({
      ...{ account: authorA, params: { id }, answer: { stream } },
      request: { query, headers: {}, ...request },
    } as never)
    return stream.mock.results[0]?.value
  }
  return { dataDir, backend, open, upload, read }
}

it('lets only the newest holder of a job speak for it, also late and after a restart', async () => {
  const { open, upload } = await openBackend()
  const { act, media, switches } = open()
  const node = { executionMode: 'ffmpeg_local', toolKind: 'trim' }
  const first = await act('claim', node)
  // Leases made from here on have already run out, the second holder's included. Its commit below
  // must succeed all the same.
  switches.leaseMs = -1
  const second = await act('claim', node)
  expect(second).toMatchObject({ jobId: first.jobId, operationId: first.operationId })
  const { mediaId } = await upload(media, 'clip')
  const superseded = { status: 409, details: { code: 'LEASE_SUPERSEDED' } }
  await expect(act('heartbeat', first)).rejects.toMatchObject(superseded)
  // The medium is a good one, so the old token alone causes this refusal.
  await expect(act('commit', { ...first, mediaId })).rejects.toMatchObject(superseded)
  // The newest token does not help with an unknown medium, and the job stays open for the commit
  // after the restart.
  await expect(act('commit', { ...second, mediaId: 'media-of-nobody' })).rejects.toMatchObject({ status: 400 })

  const restarted = open()
  const committed = await restarted.act('commit', { ...second, mediaId })
  expect(committed).toEqual({ mediaId, mimeType: 'video/mp4' })
  // The answer was lost, and the machine sends it again.
  expect(await restarted.act('commit', { ...second, mediaId })).toEqual(committed)
  expect(await restarted.act('cancel', second)).toMatchObject({ cancelled: false })

  // The first job is committed and thus closed, so the node gets a new one with its own operation.
  const next = await restarted.act('claim', node)
  expect(next.operationId).not.toBe(first.operationId)
  restarted.switches.supersede()
  await expect(restarted.act('heartbeat', next)).rejects.toMatchObject(superseded)
})

it('keeps an upload once, whole, for its project alone and as long as that', async () => {
  const { backend, dataDir, open, upload, read } = await openBackend()
  const { media } = open()
  const { mediaId } = await upload(media, 'the clip')
  expect(await upload(media, 'the clip')).toEqual({ mediaId })
  // The announced hash is that of 'cut off', but only 'cut of' arrives.
  await expect(upload(media, 'cut of', { sha256: sha256Of('cut off') })).rejects.toMatchObject({ status: 400 })
  await expect(upload(media, '<script>', { mimeType: 'text/html' })).rejects.toMatchObject({ status: 415 })
  await expect(upload(media, 'clip', { action: 'prepare' })).rejects.toMatchObject({ status: 405 })

  expect(await read(media, mediaId)).toEqual([200, 'the clip'])
  // Offset 4 skips 'the ' and leaves 'clip'.
  expect(await read(media, mediaId, { headers: { range: 'bytes=4-' } })).toEqual([206, 'clip'])
  const elsewhere = { query: new URLSearchParams({ projectId: 'p2' }) }
  await expect(read(media, mediaId, elsewhere)).rejects.toMatchObject({ status: 404 })

  for (const forget of backend.projectEnds) forget(authorA, 'p1')
  await expect(read(media, mediaId)).rejects.toMatchObject({ status: 404 })
  // Nothing awaits the forget functions, so the files may vanish a little later.
  await waitFor(async () => expect(await readdir(join(dataDir, 'web-media'))).toEqual([]))
})

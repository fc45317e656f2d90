import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { resolveVqCanvasPaths } from '@main/canvas/component/layout'
import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { VQ_DESKTOP_BRIDGE_IPC } from '@shared/external-jobs/desktop-bridge'
import type { PlanABridgeEvent } from '@shared/external-jobs/types'
import { expect, it, onTestFinished } from 'vitest'
import type { PlanASender } from './channels'
import { startExternalJobs } from './start'
import { makeBorrowingComponent, makeMedia } from './testing'

const SESSION = { domain: '127.0.0.1', path: '/', secure: false, httpOnly: true, sameSite: 'lax' } as const

/** A backend that has one clip, and refuses the first upload. */
async function startBackend(clip: string) {
  const requests: string[] = []
  const server = createServer(async (request, response) => {
    const { method, url = '', headers } = request
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const action = /"action":"(\w+)"/.exec(Buffer.concat(chunks).toString('latin1'))?.[1] ?? ''
    requests.push([method, url, action].join(' ').trim())
    const isSignedIn = headers.cookie === 'vq_session=s; vq_csrf_token=t' && headers['x-vq-protocol-version'] === '7'
    if (!isSignedIn) response.writeHead(401).end()
    else if (method === 'GET') response.writeHead(200, { 'content-type': 'video/mp4' }).end(readFileSync(clip))
    else if (headers['x-vq-csrf-token'] !== 't' || headers.origin !== origin) response.writeHead(403).end()
    else if (url.endsWith('upload') && requests.length < 3) response.writeHead(503).end()
    else response.writeHead(200).end('{"success":true,"result":{"mediaId":"made"}}')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { origin, requests }
}

function startStudio(userDataDir: string, component: string, webOrigin?: string) {
  const handlers = new Map<string, (payload: unknown, sender: PlanASender) => unknown>()
  const committed = deferred<PlanABridgeEvent>()
  const env = { TIDEWREN_CANVAS_COMPONENT_DIR: component }
  const page = {
    isClosed: () => false,
    address: () => `${webOrigin}/canvas/`,
    send(_: string, event: unknown) {
      const { type, state } = event as { type: string; state?: string }
      if (type === 'external-job' && state === 'committed') committed.resolve(event as PlanABridgeEvent)
    },
  }
  const jobs = startExternalJobs({
    ...{ userDataDir, dataDir: join(userDataDir, 'data'), env, webOrigin },
    canvas: resolveVqCanvasPaths(userDataDir, env),
    versionTimeoutMs: 60_000,
    getSidecarManager: () => {
      throw new Error('No job of this test is for it')
    },
    session: {
      cookies: async () => [
        { ...SESSION, name: 'vq_session', value: 's' },
        { ...SESSION, name: 'vq_csrf_token', value: 't' },
      ],
      setCookies: async () => {},
      userAgent: async () => 'test',
    },
    channels: {
      handle(channel, handler) {
        handlers.set(channel, handler)
        return () => handlers.delete(channel)
      },
    },
    pages: () => [page],
  })
  const ask = async (channel: string, payload?: unknown) =>
    handlers.get(channel)?.(payload, { page, frame: { isMainFrame: true, address: page.address() } })
  return { jobs, ask, committed: committed.promise }
}

it('runs a job of the web edition for real, and brings its output there after the next start', async () => {
  const folder = temporaryDirectory()
  await makeBorrowingComponent(folder)
  const { origin, requests } = await startBackend(makeMedia(folder, 'clip.mp4')[0]!)
  const userDataDir = join(folder, 'studio')
  const first = startStudio(userDataDir, folder, origin)
  await first.jobs.steps.prepare?.()
  expect(first.jobs.getCapabilities()).toMatchObject({ localFfmpeg: true, jimengLocal: true, autoUpdate: false })

  const job = { jobId: 'j', fencingToken: 'f', leaseUntil: new Date(Date.now() + 3_600_000).toISOString() }
  const request = { projectId: 'p', nodeId: 'n', operationId: 'o', executionMode: 'ffmpeg_local', toolId: 'split-av' }
  const run = first.ask(VQ_DESKTOP_BRIDGE_IPC.executeExternalJob, {
    ...request,
    inputPayload: { sourceMediaId: 'clip' },
    job,
  })
  await expect(run).rejects.toThrow('HTTP 503')
  await first.jobs.steps.save?.()

  const second = startStudio(userDataDir, folder, origin)
  await second.jobs.steps.prepare?.()
  second.jobs.steps.start?.()
  expect(await second.committed).toMatchObject({ jobId: 'j', result: { operationId: 'o', mediaId: 'made' } })
  await second.jobs.steps.save?.()
  expect(requests).toEqual([
    'GET /api/vq-web/media/clip?projectId=p',
    'POST /api/vq-web/assets/upload',
    'POST /api/vq-web/assets/upload',
    'POST /api/vq-web/canvas/external-jobs commit',
  ])
  const left = join(userDataDir, 'data', 'plan-a-sidecar')
  expect([readdirSync(join(left, 'inputs')), readdirSync(join(left, 'outputs'))]).toEqual([[], []])
  expect(readdirSync(userDataDir)).toContain(`desktop_upload_outbox.loopback-${new URL(origin).port}.json`)
})

it('looks for nothing and refuses every page without a web edition', async () => {
  const userDataDir = temporaryDirectory()
  const { jobs, ask } = startStudio(userDataDir, userDataDir)
  await jobs.steps.prepare?.()
  jobs.steps.start?.()
  await expect(ask(VQ_DESKTOP_BRIDGE_IPC.executeExternalJob, {})).rejects.toThrow('Untrusted Plan A IPC sender')
  expect(Object.values(jobs.getCapabilities())).toEqual(Array(6).fill(false))
  await jobs.steps.save?.()
  expect(readdirSync(userDataDir)).toEqual([])
})

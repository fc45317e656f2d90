import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it, onTestFinished } from 'vitest'
import { createPlanASidecarBridge } from './bridge'
import { createFfmpegExecutor } from './executors/ffmpeg'
import { createInputPreparation } from './inputs'
import { createServiceFetch } from './service-fetch'
import { makeBorrowingComponent, makeMedia } from './testing'

const session = {
  cookies: async () => [
    {
      name: 'vq_session',
      value: 's',
      domain: '127.0.0.1',
      path: '/',
      secure: false,
      httpOnly: true,
      sameSite: 'lax' as const,
    },
  ],
  setCookies: async () => {},
  userAgent: async () => 'test',
}

async function serve(answer: (request: IncomingMessage, response: ServerResponse) => unknown): Promise<string> {
  const server = createServer(answer)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

it('shows the cookies to the backend alone, and lets nobody send it elsewhere', async () => {
  const tell = ({ url, headers }: IncomingMessage, response: ServerResponse) =>
    url === '/away' ? response.writeHead(302, { location: '/' }).end() : response.end(headers.cookie ?? 'none')
  const [backend, storage] = [await serve(tell), await serve(tell)]
  const fetchPlanAService = createServiceFetch(backend, session)
  const read = async (address: string, init?: RequestInit) => (await fetchPlanAService(address, init)).text()

  expect(await read(backend)).toBe('vq_session=s')
  expect(await read(backend, { credentials: 'omit' })).toBe('none')
  expect(await read(storage, { credentials: 'include' })).toBe('none')
  for (const origin of [backend, storage]) {
    await expect(read(`${origin}/away`, { redirect: 'follow' })).rejects.toThrow()
  }
})

it('carries a real output over the backend’s own requests, in spite of a restart', async () => {
  const folder = temporaryDirectory()
  const { ffmpeg } = await makeBorrowingComponent(folder)
  const [clip] = makeMedia(folder, 'clip.mp4')
  const requests: string[] = []
  const baseUrl = await serve(async (request, response) => {
    const { method, url = '', headers } = request
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const text = Buffer.concat(chunks).toString('latin1')
    // On a busy machine the job takes longer than the first heartbeat.
    if (text.includes('"heartbeat"')) return response.end('{}')
    requests.push(`${method} ${url}`)
    if (headers.cookie !== 'vq_session=s') response.writeHead(401).end()
    else if (method === 'GET') response.writeHead(200, { 'content-type': 'video/mp4' }).end(readFileSync(clip!))
    else if (requests.length === 2) response.writeHead(503).end()
    else response.end(JSON.stringify({ result: { mediaId: /audio\/mpeg/.test(text) ? 'sound' : 'other' } }))
  })
  const outputsFolder = join(folder, 'outputs')
  const inputsFolder = join(folder, 'inputs')
  const env = { TIDEWREN_CANVAS_COMPONENT_DIR: folder }
  const canvas = { root: folder, ffmpeg }
  const executor = createFfmpegExecutor({ canvas, env, outputsFolder, versionTimeoutMs: 60_000 })
  expect(await executor.hasBundledPlanAFFmpeg()).toBe(true)
  const fetchService = createServiceFetch(baseUrl, session)
  const startBridge = () =>
    createPlanASidecarBridge({
      ...{ baseUrl, allowLoopbackHttp: true, outputsFolder, paidOutputsFolder: outputsFolder, env },
      outboxPath: join(folder, 'outbox.json'),
      prepareInputs: createInputPreparation({ serviceOrigin: baseUrl, fetchService, inputsFolder }),
      executors: { ffmpeg_local: executor.runPlanAFFmpeg },
      fetchImpl: fetchService,
      headers: async () => ({ origin: baseUrl }),
    })

  const first = startBridge()
  const run = first.executeExternalJob({
    ...{ projectId: 'p', nodeId: 'n', operationId: 'o', executionMode: 'ffmpeg_local', toolId: 'split-av' },
    inputPayload: { sourceMediaId: 'clip' },
    job: { jobId: 'j', fencingToken: 'f', leaseUntil: new Date(Date.now() + 3_600_000).toISOString() },
  })
  await expect(run).rejects.toThrow('HTTP 503')
  await first.dispose()

  expect(await startBridge().retryUploadOutbox()).toMatchObject([{ state: 'committed', mediaId: 'sound' }])
  expect(requests).toEqual([
    'GET /api/vq-web/media/clip?projectId=p',
    'POST /api/vq-web/assets/upload',
    'POST /api/vq-web/assets/upload',
    'POST /api/vq-web/canvas/external-jobs',
  ])
  expect([readdirSync(inputsFolder), readdirSync(outputsFolder)]).toEqual([[], []])
})

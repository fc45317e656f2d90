import { once } from 'node:events'
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { PlanAOutboxEntry } from '@main/external-jobs/outbox-entry'
import { createServiceFetch } from '@main/external-jobs/service-fetch'
import { createServiceRequests } from '@main/external-jobs/service-requests'
import { createUpload } from '@main/external-jobs/upload'
import { watchMemory } from './memory'
import type { Figure } from './table'

const MEBIBYTES = 400
const BYTES = MEBIBYTES * 2 ** 20

/** What an external job has made goes to a backend that takes forms only. */
export async function measureJobOutputs(): Promise<Figure[]> {
  if (process.platform !== 'linux') return []
  const server = createServer((request, response) => {
    const isForm = request.headers['content-type']?.startsWith('multipart/')
    request.resume().on('end', () => response.writeHead(isForm ? 200 : 405).end('{"mediaId":"m1"}'))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const folder = mkdtempSync(join(tmpdir(), 'plotvane-job-'))
  const outputPath = join(folder, 'video.mp4')
  writeFileSync(outputPath, '')
  truncateSync(outputPath, BYTES)
  const session = { cookies: async () => [], setCookies: async () => {}, userAgent: async () => 'bench' }
  const service = createServiceRequests({
    baseUrl,
    fetchImpl: createServiceFetch(baseUrl, session),
    headers: async () => ({}),
  })
  const sha256 = ''
  const upload = createUpload({ service, baseUrl, sha256: async () => sha256 })
  const createdAt = new Date().toISOString()
  const entry: PlanAOutboxEntry = {
    ...{ entryId: 'e', operationId: 'o', projectId: 'p', nodeId: 'n', jobId: 'j', fencingToken: 1 },
    ...{ outputPath, mimeType: 'video/mp4', byteSize: BYTES, sha256, executionMode: 'ffmpeg_local' },
    ...{ state: 'pending_upload', inputs: [], processOutcome: {}, createdAt, updatedAt: createdAt },
  }
  try {
    const send = () => upload(entry, new AbortController().signal)
    // The first loads what the studio has loaded long before.
    await send()
    const rise = watchMemory(process.pid)
    await send()
    return [
      {
        name: 'Memory that the output of an external job takes on its way to the web edition',
        value: rise(),
        unit: 'MiB',
        reference: MEBIBYTES,
        against: 'in the video',
        atMost: 0.25,
      },
    ]
  } finally {
    server.close()
    rmSync(folder, { recursive: true })
  }
}

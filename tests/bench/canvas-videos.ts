import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { createManagedSeedanceOutputPersister } from '@main/canvas/gateway/video/persist-output'
import { localCloudMediaDependencies } from '@main/canvas/media-fetch/local-cloud'
import { downloadJimengVideoOutput } from '@main/jimeng/sidecar/download'
import { LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'
import { watchMemory } from './memory'
import type { Figure } from './table'

const MEBIBYTES = 400
const MEBIBYTE = 2 ** 20

const HEAD = Buffer.alloc(MEBIBYTE)
HEAD.write('ftypisom', 4)
const REST = Buffer.alloc(MEBIBYTE)

export async function measureCanvasVideos(): Promise<Figure[]> {
  if (process.platform !== 'linux') return []
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': MEBIBYTES * MEBIBYTE })
    Readable.from([HEAD, ...Array.from({ length: MEBIBYTES - 1 }, () => REST)]).pipe(response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const folder = mkdtempSync(join(tmpdir(), 'plotvane-canvas-'))
  const { persistManagedSeedanceOutput: save } = createManagedSeedanceOutputPersister({
    downloadDependencies: localCloudMediaDependencies(() => `http://127.0.0.1:${port}`),
    validateVideoStream: async () => {},
  })
  const place = { outputRoot: folder, ffprobe: 'ffprobe' }
  const ways: Record<string, (name: string) => Promise<unknown>> = {
    'a video of the canvas': (taskId) =>
      save({ ...place, line: 'local', taskId, outputIndex: 0, sourceUrl: `${LOCAL_MEDIA_ORIGIN}/film` }),
    'a video of the own Jimeng account': (name) =>
      downloadJimengVideoOutput(`http://127.0.0.1:${port}`, join(folder, name), { validateStream: async () => {} }),
  }
  const figures: Figure[] = []
  try {
    for (const [name, receive] of Object.entries(ways)) {
      // The first loads what the studio has loaded long before.
      await receive('first')
      const rise = watchMemory(process.pid)
      await receive('second')
      figures.push({
        name: `Memory that ${name} takes on its way to the disk`,
        value: rise(),
        unit: 'MiB',
        reference: MEBIBYTES,
        against: 'in the video',
        atMost: 0.25,
      })
    }
    return figures
  } finally {
    server.close()
    rmSync(folder, { recursive: true })
  }
}

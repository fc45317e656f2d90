import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { drawSamplePicture } from '@local-cloud/images/sample-picture'
import { createImageLists } from '@main/assets/image-lists'
import { createImageWorker, type ImageWorker } from '@main/assets/worker/client'
import type { WorkspaceStore } from '@main/workspace/store'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aPayload } from '@shared/testing/builders'
import { openStore, writeLibrary } from './library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 9
const THUMBNAILS = 50
const PATHS = Array.from({ length: 100 }, (_, index) => `assets/projects/p1/props/full/${index}.png`)

const draw = (seed: string) => drawSamplePicture({ width: 2048, height: 1152 }, seed)

async function measureThumbnails({ dataDirectory, assets }: WorkspaceStore): Promise<Figure> {
  /** Each call is another start of the worker, which one more picture gets going. */
  async function readAll(): Promise<number> {
    const worker = createImageWorker(dataDirectory)
    const read = (path: string) => worker.thumbnail({ filePath: assets.assetFilePathFromRelative(path) })
    await read(PATHS[THUMBNAILS]!)
    return timed(() => Promise.all(PATHS.slice(0, THUMBNAILS).map(read))).finally(worker.stop)
  }
  const reference = await readAll()
  const name = `${THUMBNAILS} thumbnails of 2048 × 1152 after a restart`
  return { name, value: await readAll(), reference, against: 'the first time', atMost: 0.33 }
}

async function measureSaves(workspace: WorkspaceStore, worker: ImageWorker): Promise<Figure[]> {
  const cloud = { ensureDuskmereSession: () => Promise.reject(new Error('No cloud')), authHeaders: () => ({}) }
  const lists = createImageLists({ workspace, assets: workspace.assets, worker, cloud })
  const changes = (await workspace.ensureWorkspaceDb()).prepare<[], number>('SELECT total_changes()').pluck()
  const rowsWritten: number[] = []
  let emptyLists = 0

  async function saveInto(entityId: string): Promise<number> {
    const taskId = `task-${rowsWritten.length}`
    const dataUrl = `data:image/png;base64,${(await draw(taskId)).toString('base64')}`
    const before = changes.get()!
    const time = await timed(() =>
      lists.saveImage({ kind: ASSET_KINDS.prop, projectId: 'p1', entityId, taskId, dataUrl }),
    )
    rowsWritten.push(changes.get()! - before)
    return time
  }
  const times = await sideBySide(ROUNDS, {
    measured: () => saveInto('full'),
    reference: () => saveInto(`empty-${emptyLists++}`),
  })
  if (rowsWritten.includes(0)) throw new Error('A picture was not listed')
  return [
    { name: 'Host saves a picture into a list of 100', ...times, against: 'into an empty one', atMost: 1.5 },
    { name: '  rows written, at most', value: Math.max(...rowsWritten), unit: 'row', atMost: 1 },
  ]
}

export async function measurePictures(): Promise<Figure[]> {
  const dataDirectory = await mkdtemp(join(tmpdir(), 'plotvane-bench-'))
  const { store } = openStore(dataDirectory)
  const worker = createImageWorker(dataDirectory)
  try {
    const empty = Array.from({ length: ROUNDS }, (_, index) => ({ id: `empty-${index}`, name: `道具 ${index}` }))
    await writeLibrary(
      dataDirectory,
      aPayload({ propItems: [{ id: 'full', name: '铜铃', propImages: PATHS }, ...empty] }),
    )
    await Promise.all(PATHS.map(async (path) => store.assets.saveBufferToAsset(await draw(path), path)))
    return [await measureThumbnails(store), ...(await measureSaves(store, worker))]
  } finally {
    await Promise.all([worker.stop(), store.close()])
    await rm(dataDirectory, { recursive: true })
  }
}

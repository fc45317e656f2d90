import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { createMemoryDesktop } from '@desktop/memory/memory-desktop'
import { createRunningWork } from '@main/ai/runner/running-work'
import { createPageRoutes } from '@main/app/page-routes'
import { startTestImages } from '@main/images/testing'
import { createOpenOrders } from '@main/support/open-orders'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { AssetKind } from '@shared/assets/kinds'
import type { AiRunRecord } from '@shared/knowledge/types'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aPayload } from '@shared/testing/builders'
import type { WorkspacePayload } from '@shared/workspace/types'
import sharp from 'sharp'
import { onTestFinished } from 'vitest'
import { readImageList } from './rows'
import { createAssetService } from './service'
import type { TeamImages } from './team-images'

const NO_TEAM: TeamImages = {
  isTeamProject: () => false,
  noteImageListChange: () => {},
  readDeletedPaths: () => [],
  resolveCanonicalSceneIdentityId: (_db, _projectId, sceneId) => sceneId,
}

/** What every small generation for the project `p1` names. */
export const AN_ORDER = {
  settings: { imageProvider: CLOUD_IMAGE_PROVIDER },
  prompt: '雾港',
  projectId: 'p1',
  size: '640x360',
}

export const pngDataUrl = (bytes: Buffer) => `data:image/png;base64,${bytes.toString('base64')}`

export function aPicture(background: string, width = 640, height = 360): Promise<Buffer> {
  return sharp({ create: { width, height, channels: 3, background } })
    .png()
    .toBuffer()
}

/** A character, a scene and a prop of `p1`. Each has its kind as its id. */
export const ONE_OF_EACH = {
  characters: [{ id: 'character', name: '林晚' }],
  sceneLocations: [{ id: 'scene', name: '客栈' }],
  propItems: [{ id: 'prop', name: '铜铃' }],
}

/** The picture channels over a real store, a real worker and a local cloud. All end with the running test. */
export async function startTestAssets(payload: WorkspacePayload = aPayload(ONE_OF_EACH)) {
  const [{ cloud, client, images, startHost }, workspace] = await Promise.all([
    startTestImages(),
    openSeededWorkspace(payload),
  ])
  const { channels, store } = workspace
  const desktop = createMemoryDesktop()
  const work = createRunningWork()
  const runs: AiRunRecord[] = []
  const orders = createOpenOrders(join(workspace.dataDirectory, 'orders.json'))
  const lostOrders: string[] = []
  function startService(cloudImages = images) {
    const service = createAssetService({
      channels,
      desktop,
      pageRoutes: createPageRoutes(),
      workspace: store,
      cloud: client,
      cloudImages,
      team: NO_TEAM,
      orders,
      tellLostOrder: (text) => void lostOrders.push(text),
      withCancellableAiTask: work.withCancellableAiTask,
      recordRun(meta) {
        const run = { id: randomUUID(), ...meta }
        runs.push(run)
        return run
      },
    })
    onTestFinished(() => work.stopAll().then(service.lifecycle.stop))
    return service
  }
  const service = startService()
  channels.handle('cancelAiTask', (id) => (work.cancel(id) ? { success: true } : { success: false }))
  const db = await store.ensureWorkspaceDb()

  return {
    ...workspace,
    cloud,
    client,
    cloudImages: images,
    desktop,
    service,
    orders,
    lostOrders,
    runs,
    invoke: channels.invoke,
    /** Ends what runs, as a quit does. */
    quit: work.stopAll,
    /** From now on, requests reach another run of the host on the same files. */
    start: () => void startService(startHost(client).images),
    listOf: ({ kind, entityType }: AssetKind, entityId: string = kind) =>
      readImageList(db, { projectId: 'p1', entityType, entityId }),
  }
}

/*
 * Wires one project's canvas backend together from its settings and hands the parts out as one
 * object. The gateway client, media library and project id are bundled into services, which the
 * generations receive along with the boards, session and diagnostics. Asset reads go to the
 * gateway first and fall back on what the session holds.
 */
import { join } from 'node:path'
import { delay } from '@shared/async/waits'
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { methodsThrough } from '@shared/workspace/keep-open'
import { Diagnostics } from './diagnostics'
import { createGatewayClient } from './gateway'
import { BoardStore } from './library/boards'
import { keepLibraryOpen } from './library/database'
import { MediaLibrary } from './library/media'
import { Generations } from './runs/generations'
import { CanvasSession } from './session'
import type { BackendSettings } from './settings'

export type Backend = ReturnType<typeof createBackend>

/** Everything but the server. `origin` answers where the server listens, `pauseMs` is the first wait of a poll. */
export function createBackend(settings: BackendSettings, origin: () => string, pauseMs = 2000) {
  const { libraryDir, localToken, gatewayUrl, gatewayToken, projectId } = settings
  const stopping = new AbortController()
  const diagnostics = new Diagnostics([localToken, gatewayToken])
  const session = new CanvasSession()
  // With these the gateway reads the canvas's own media.
  const gateway = createGatewayClient(gatewayUrl, gatewayToken, () => ({
    'x-vq-canvas-origin': origin(),
    'x-vq-canvas-source-token': localToken,
  }))
  const library = keepLibraryOpen(join(libraryDir, 'workflows.db'), (keptAs) =>
    diagnostics.record('打开画布数据库', `数据库损坏，已另存为 ${keptAs}`),
  )
  const boards = methodsThrough<BoardStore>((work) =>
    library.use((db) => work(new BoardStore(db, (message) => diagnostics.record('读取画布', message)))),
  )
  const media = new MediaLibrary(settings, gateway)

  /** The project's assets as they are now; as the host told of them last while it does not answer. */
  async function readLibrary(signal?: AbortSignal) {
    // Any failure, an aborted signal included, becomes undefined here, so the fallback below
    // applies and the caller sees no error.
    const listed = await gateway.getJson('/api/v2/vq/managed-assets', { signal }).catch(() => undefined)
    const assets = (listed?.assets as CanvasAssetReference[] | undefined) ?? session.opened?.managedAssets ?? []
    const chapterIds = listed?.chapterIds as string[] | undefined
    // Without a chapter list from the gateway nothing counts as left behind, since an unanswered
    // request says nothing about which chapters exist.
    return { assets, left: chapterIds ? boards.leftBehind(projectId, chapterIds) : [] }
  }

  const services = {
    gateway,
    media,
    projectId,
    readAssets: async (): Promise<readonly CanvasAssetReference[]> => (await readLibrary()).assets,
    // Waits grow with the attempt and stop growing at five times pauseMs: with 2000, attempt 0
    // waits 2 s, attempt 10 waits 4 s, and from attempt 40 on 10 s.
    pause: (attempt: number) => delay(pauseMs * Math.min(1 + attempt / 10, 5), stopping.signal),
  }
  const generations = new Generations({ services, boards, session, diagnostics })

  async function close(): Promise<void> {
    library.close()
    stopping.abort()
    // This destroys the agent, so requests still under way fail instead of being waited for.
    await gateway.close()
  }
  return { settings, diagnostics, session, gateway, boards, media, generations, readLibrary, close }
}

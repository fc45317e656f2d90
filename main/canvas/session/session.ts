import { join } from 'node:path'
import type { JimengLocalSidecarManager } from '@main/jimeng/types'
import { canvasScopeFile } from '@main/projects/canvas-users'
import { writeFileAtomic } from '@main/support/atomic-file'
import { APP_VERSION } from '@main/support/installation'
import type { OpenOrders } from '@main/support/open-orders'
import { managedAssetIdOf } from '@shared/canvas/asset-reference'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import type { VqCanvasEvent } from '@shared/canvas/session'
import { asRecord, recordList } from '@shared/values'
import type { VqCanvasPaths } from '../component/layout'
import type { CanvasGatewayOptions, CanvasGatewayServices } from '../gateway/options'
import { VqCanvasCloudGateway } from '../gateway/server'
import { createJimengLocalGatewayHandler } from '../jimeng-local/handler'
import { keepMediaTasks } from '../migration/media-tasks'
import { migrateLegacyProjectLibrariesInWorker } from '../migration/run'
import type { VqCanvasHost } from '../process/host'
import type { CanvasBackendStart } from '../process/options'
import type { CanvasAssets } from './assets'
import { keepStoryboardComposite } from './composites'
import { createImprovedPrompts } from './improved-prompts'
import { requestNativeSkill } from './native-skills'

const DEFAULT_PRODUCT_VERSION = '2.0.7'
const NOWHERE: CanvasChapterScope = { projectId: '', chapterId: '' }

export interface CanvasSessionOptions {
  paths: VqCanvasPaths
  env: NodeJS.ProcessEnv
  services: CanvasGatewayServices
  assets: CanvasAssets
  orders: Pick<OpenOrders, 'awaiting'>
  persistManagedSeedanceOutput: CanvasGatewayOptions['persistManagedSeedanceOutput']
  getJimengLocalSidecarManager(): JimengLocalSidecarManager
  onEvent(event: VqCanvasEvent): void
}

interface Surroundings {
  getBackend(): VqCanvasHost
  selectDownloadSavePath: CanvasGatewayOptions['selectDownloadSavePath']
}

export type CanvasSession = ReturnType<typeof createCanvasSession>

/** What a running backend has around it: its project's library, its way to the cloud, and the chapter it serves. */
export function createCanvasSession(options: CanvasSessionOptions & Surroundings) {
  const { paths, env, services, assets, getBackend, onEvent } = options
  const componentVersion = env.TIDEWREN_CANVAS_VERSION?.trim() || DEFAULT_PRODUCT_VERSION
  const improvedPromptsIn = createImprovedPrompts(options.orders)
  let active = NOWHERE
  let gateway: VqCanvasCloudGateway | undefined

  // Read anew for every request: another chapter of the project may have been opened.
  const outputPlace = () => ({
    outputRoot: join(paths.data, 'outputs', active.projectId, active.chapterId),
    ffprobe: paths.ffprobe,
  })

  async function listUnifiedCanvasSkills() {
    const { skills } = asRecord(await requestNativeSkill(getBackend(), gateway?.getConnection()))
    return recordList(skills).map((skill) => ({
      ...skill,
      id: skill.skillRef,
      installStatus: skill.available === false ? 'error' : 'ready',
    }))
  }

  async function resolveExistingReference(source: string, projectId: string) {
    const assetId = managedAssetIdOf(source)
    return assetId && assets.resolveManagedAssetReference(assetId, projectId)
  }

  function createGateway(libraryFolder: string): VqCanvasCloudGateway {
    return new VqCanvasCloudGateway({
      ...services,
      getProjectId: () => active.projectId,
      onDiagnostic: (message) => onEvent({ type: 'diagnostic', state: 'running', message }),
      getRequestOrigins: () => getBackend().getRequestOriginsForHost(),
      getGenerationTaskContext: () => ({ ...active, ...outputPlace() }),
      selectDownloadSavePath: options.selectDownloadSavePath,
      getManagedAssets: assets.getManagedAssets,
      getChapterIds: assets.getChapterIds,
      getStoryboardContext: assets.getStoryboardContext,
      resolveLocalAssetSource: assets.resolveLocalAssetSource,
      resolveExistingReference,
      handleJimengLocal: createJimengLocalGatewayHandler({
        getSidecarManager: options.getJimengLocalSidecarManager,
        getTaskContext: () => active,
        getOutputDir: () => outputPlace().outputRoot,
        getRequestOrigins: () => getBackend().getRequestOriginsForHost(),
      }),
      listUnifiedCanvasSkills,
      resolveNativeCanvasSkill: (skillRef, message) =>
        requestNativeSkill(getBackend(), gateway?.getConnection(), { skillRef, message, profile: 'canvas-plan' }),
      persistManagedSeedanceOutput: options.persistManagedSeedanceOutput,
      improvedPrompts: improvedPromptsIn(libraryFolder),
      persistTidewrenStoryboardComposite: (composite) =>
        keepStoryboardComposite(libraryFolder, active.projectId, composite),
    })
  }

  async function stopGateway(): Promise<void> {
    const running = gateway
    gateway = undefined
    await running?.stop()
  }

  return {
    /** The chapter that the canvas serves; empty ids when it is closed. */
    getActive: () => active,

    /** The running backend goes on with another chapter of its project. */
    serve(scope: CanvasChapterScope): void {
      active = scope
    },

    /** Makes everything ready for a new backend, and answers what it is told of it. */
    async prepare({ request: { scope } }: CanvasBackendStart): Promise<NodeJS.ProcessEnv> {
      await stopGateway()
      active = scope
      const { projectId, chapterId } = scope
      const { targetUserId: userId } = await migrateLegacyProjectLibrariesInWorker({ dataRoot: paths.data, projectId })
      const libraryFolder = join(paths.data, 'users', userId, 'library')
      const mediaTasks = await keepMediaTasks(paths.data, projectId, userId)
      await writeFileAtomic(canvasScopeFile(paths.data, userId), JSON.stringify({ ...scope, mediaTasks }))
      gateway = createGateway(libraryFolder)
      const { port, token } = await gateway.start()
      return {
        WRENTIDE_DATA_DIR: paths.data,
        WRENTIDE_LIBRARY_DIR: libraryFolder,
        WRENTIDE_LOGS_DIR: paths.logs,
        TIDEWREN_ACTIVE_USER_ID: userId,
        TIDEWREN_PRODUCT_VERSION: componentVersion,
        VQ_CANVAS_CLIENT_VERSION: APP_VERSION,
        VQ_CANVAS_CLOUD_GATEWAY_URL: `http://127.0.0.1:${port}`,
        VQ_CANVAS_CLOUD_GATEWAY_TOKEN: token,
        TIDEWREN_VQ_PROJECT_ID: projectId,
        TIDEWREN_VQ_CHAPTER_ID: chapterId,
        TIDEWREN_VQ_PROVIDER_MODE: 'vq-managed',
      }
    },

    async stop(): Promise<void> {
      await stopGateway()
      active = NOWHERE
    },
  }
}

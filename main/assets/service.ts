import type { AiService } from '@main/ai/service'
import { folderRoute, type PageRoutes } from '@main/app/page-routes'
import type { CloudImages } from '@main/cloud/images/service'
import { createImageGenerator } from '@main/images/generate'
import { ASSET_TASK_RUNNING } from '@shared/assets/kinds'
import { CHARACTER_TEMPLATES_ROUTE } from '@shared/characters/templates'
import { registerAssetChannels } from './channels'
import type { AssetContext } from './context'
import { registerGenerationChannels } from './generation-channels'
import { createImageLists, type ImageListOptions } from './image-lists'
import { createImageTasks, type ImageTaskOptions } from './image-tasks'
import { registerLocalRecovery } from './local-recovery'
import { createPaletteStore } from './palettes'
import { registerPictureChannel } from './picture-channel'
import { registerRedrawChannels } from './redraw-channels'
import { registerSaveChannels } from './save-channels'
import { storedImagesOf } from './stored-images'
import { createImageTaskEvents } from './task-events'
import { registerTaskRecovery } from './task-recovery'
import { registerTemplateChannels, type TemplateDesktop } from './template-channels'
import { CHARACTER_TEMPLATES_FOLDER, createImageWorker } from './worker/client'

interface AssetServiceOptions
  extends Pick<AssetContext, 'channels' | 'workspace' | 'team' | 'orders' | 'tellLostOrder' | 'withCancellableAiTask'>,
    Pick<AiService, 'recordRun'> {
  cloud: ImageListOptions['cloud'] & ImageTaskOptions['cloud']
  desktop: TemplateDesktop
  pageRoutes: PageRoutes
  cloudImages: CloudImages
}

/** Registers the channels of a project's pictures, and answers what other subjects may use of them. */
export function createAssetService(options: AssetServiceOptions) {
  const { channels, desktop, workspace, cloud, cloudImages, team } = options
  const { assets } = workspace
  const worker = createImageWorker(workspace.dataDirectory)
  const lists = createImageLists({ workspace, assets, worker, cloud, team })
  const generateImage = createImageGenerator(cloudImages)
  const tasks = createImageTasks({ generateImage, lists, cloud, cloudImages })
  const readProject = async (projectId: string) => (await workspace.readProject(projectId))?.workspace
  const readStoredImages = async (projectId: string) => storedImagesOf(projectId, await readProject(projectId))
  const taskEvents = createImageTaskEvents(channels)
  const context: AssetContext = { ...options, assets, lists, taskEvents, readProject, readStoredImages }

  registerAssetChannels({
    channels,
    dialogs: desktop.dialogs,
    assets,
    worker,
    readCharacters: async (projectId) => (await readProject(projectId))?.characters,
  })
  registerSaveChannels(context)
  registerGenerationChannels(context, tasks)
  registerPictureChannel({ ...options, generateImage, storePalette: createPaletteStore(context) })
  registerRedrawChannels(context, cloudImages.duskmereImageUpscaleGatewayFetch)
  registerTaskRecovery(context, { cloud: cloudImages, account: cloud, tasks })
  registerLocalRecovery(context)
  registerTemplateChannels(channels, desktop, worker)
  options.pageRoutes.add(CHARACTER_TEMPLATES_ROUTE, folderRoute(CHARACTER_TEMPLATES_FOLDER))

  workspace.steps.add('assets', {
    refuseDeletion({ projectId }) {
      if (tasks.hasRunningTask(projectId)) throw new Error(ASSET_TASK_RUNNING)
    },
    isAwaited: taskEvents.isRunningFor,
  })

  return {
    lists,
    readStoredImages,
    lifecycle: { finish: lists.settled, stop: worker.stop },
  }
}

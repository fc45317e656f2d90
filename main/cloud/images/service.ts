import { join } from 'node:path'
import type { CloudClient } from '../client'
import type { CloudTasks } from '../tasks/service'
import type { MediaCatalogSource } from './dimensions'
import { createImageGateway } from './gateway'
import { createImageLedger } from './recoverable/ledger'
import { createImageTaskListings } from './recoverable/listings'
import { listDesktopCloudMediaHistory } from './recoverable/media-history'
import { createImageTaskResults } from './recoverable/results'
import { createRuntimeImageLines, type RuntimeLineSettings } from './runtime/lines'

interface CloudImagesOptions extends Pick<MediaCatalogSource, 'projectMediaCatalogModels'> {
  cloud: Pick<
    CloudClient,
    'assertCloudPresent' | 'duskmereCloudFetch' | 'ensureDuskmereSession' | 'getDuskmerePublicSession'
  >
  tasks: Pick<CloudTasks, 'desktopTaskObserver'>
  dataDirectory: string
  runtimeLines: RuntimeLineSettings
}

export type CloudImages = ReturnType<typeof createCloudImages>

/** The cloud's image gateway, and the tasks that it keeps until their images are collected. */
export function createCloudImages({ cloud, tasks, dataDirectory, ...options }: CloudImagesOptions) {
  const cloudFetch = cloud.duskmereCloudFetch
  const ledger = createImageLedger(join(dataDirectory, 'recoverable-image-tasks.json'))
  const results = createImageTaskResults({ cloudFetch, tasks })
  const gateway = createImageGateway({
    cloudFetch,
    ensureSession: cloud.ensureDuskmereSession,
    readAccount: cloud.getDuskmerePublicSession,
    projectMediaCatalogModels: options.projectMediaCatalogModels,
    results,
    runtimeLines: createRuntimeImageLines(options.runtimeLines, cloud),
  })
  return {
    ...gateway,
    ...results,
    ...ledger,
    ...createImageTaskListings(cloudFetch),
    listDesktopCloudMediaHistory: (projectId: string) => listDesktopCloudMediaHistory(cloudFetch, projectId),
  }
}

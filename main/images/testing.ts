import type { LocalCloudOptions } from '@local-cloud/start'
import type { RuntimeLineSettings } from '@main/cloud/images/runtime/lines'
import { createCloudImages } from '@main/cloud/images/service'
import type { ObserverIntervals } from '@main/cloud/tasks/observer'
import { createCloudTasks } from '@main/cloud/tasks/service'
import { startSignedIn } from '@main/cloud/testing'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { onTestFinished } from 'vitest'
import { createImageGenerator, type ImageGenerationOptions } from './generate'

const NEVER_MS = 3_600_000

interface TestImagesOptions {
  cloud?: LocalCloudOptions
  /** By default nothing is polled, so only an event can end a wait. */
  intervals?: ObserverIntervals
  runtimeLines?(cloudUrl: string): RuntimeLineSettings
}

/** Image generation of a signed-in host, against a local cloud. */
export async function startTestImages(options: TestImagesOptions = {}) {
  const setup = await startSignedIn(options.cloud)

  /** Each call is another run of the host on the same files. */
  function startHost(client = setup.startClient()) {
    const tasks = createCloudTasks(client, { healthyMs: NEVER_MS, fallbackMs: NEVER_MS, ...options.intervals })
    onTestFinished(tasks.stop)
    const images = createCloudImages({
      cloud: client,
      tasks,
      dataDirectory: setup.directory,
      runtimeLines: options.runtimeLines?.(setup.cloud.url) ?? {},
      projectMediaCatalogModels: () => ({ image: [] }),
    })
    const generateImage = createImageGenerator(images)
    const draw = (more: ImageGenerationOptions = {}, size = '64x96') =>
      generateImage({ imageProvider: CLOUD_IMAGE_PROVIDER }, ' 雾港夜航 ', size, more)
    return { tasks, images, generateImage, draw }
  }

  return { ...setup, ...startHost(setup.client), startHost }
}

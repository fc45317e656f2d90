import type { JimengImageRequest } from '@shared/jimeng/tasks'
import { notBuilt } from './not-built'
import type { GenerationCallbacks } from './task'

export type ImageOptions = Omit<JimengImageRequest, 'model' | 'prompt' | 'idempotencyKey' | 'outputDir'> & {
  sampleStrength?: number
}

export interface GeneratedImages {
  historyId: string
  urls: string[]
}

/** Steps down to lower resolutions while the credit does not suffice. */
export const generateImagesWithRetry: (
  model: string,
  prompt: string,
  options: ImageOptions,
  sessionId: string,
  onStatus?: GenerationCallbacks['onStatus'],
) => Promise<GeneratedImages> = notBuilt

import type { JimengVideoRequest } from '@shared/jimeng/tasks'
import { notBuilt } from './not-built'
import type { GenerationCallbacks } from './task'

export type VideoOptions = Omit<JimengVideoRequest, 'model' | 'prompt' | 'idempotencyKey' | 'outputDir'>

export interface GeneratedVideo {
  historyId: string
  url: string
}

export const generateVideoWithRetry: (
  model: string,
  prompt: string,
  options: VideoOptions,
  sessionId: string,
  callbacks?: GenerationCallbacks,
) => Promise<GeneratedVideo> = notBuilt

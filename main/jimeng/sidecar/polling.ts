import { notBuilt } from './not-built'
import type { GenerationCallbacks } from './task'

/** Waits until the record of a video is finished, and answers the address of its file. */
export const pollVideoResult: (historyId: string, sessionId: string, options?: GenerationCallbacks) => Promise<string> =
  notBuilt

import { onTestFinished } from 'vitest'
import { reportFailure, Studio, type StudioOptions } from './studio'

export type { Studio }

/** The real program for one scenario. It goes when the test ends, and tells its story when the test failed. */
export async function openStudio(options?: StudioOptions): Promise<Studio> {
  const studio = await Studio.open(options)
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') await reportFailure(studio)
    await studio.dispose()
  })
  return studio
}

import { errorMessage } from '../values'
import { isRefusedByDisk, withStorageAdvice } from './storage-error'

/** What was paid for waits for a disk that can take it. `wait` tells the author the reason, and gives up by throwing. */
export async function whenDiskAllows<Stored>(
  write: () => Stored | Promise<Stored>,
  wait: (reason: string, attempt: number) => Promise<unknown>,
): Promise<Stored> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await write()
    } catch (error) {
      if (!isRefusedByDisk(error)) throw error
      await wait(withStorageAdvice(errorMessage(error)), attempt)
    }
  }
}

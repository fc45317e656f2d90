import { delay } from '@shared/async/waits'
import { whenDiskAllows } from '@shared/workspace/patient-writes'

const DISK_PAUSE_MS = 2000

/** For what was paid for: it waits for a disk that is full or away, until `signal` or the end of the database ends that. */
export const writePatiently = <Stored>(write: () => Stored | Promise<Stored>, signal?: AbortSignal) =>
  whenDiskAllows(write, () => delay(DISK_PAUSE_MS, signal))

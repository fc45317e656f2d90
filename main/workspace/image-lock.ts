import { createKeyedSerialQueue } from '@shared/async/serial-queue'

export type WorkspaceImageMutationLock = <T>(key: unknown, operation: () => Promise<T>) => Promise<T>

/** The image operations of one project run one at a time. */
export function createWorkspaceImageMutationLock(): WorkspaceImageMutationLock {
  const queue = createKeyedSerialQueue()
  return (key, operation) => queue.run(String(key ?? '').trim() || '__workspace__', operation)
}

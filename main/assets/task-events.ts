import type { HostChannels } from '@main/channels/types'
import type { WorkspaceImageTaskEvent } from '@shared/assets/requests'
import type { ImageOwner } from '@shared/images/types'
import { entityOf } from './image-lists'
import type { AssetTarget } from './image-sets'

type Facts = Omit<WorkspaceImageTaskEvent, keyof ReturnType<typeof entityOf>>

export type ImageTaskEvents = ReturnType<typeof createImageTaskEvents>

/** What pages hear of the pictures that are being drawn, whichever of them has asked. */
export function createImageTaskEvents(channels: Pick<HostChannels, 'broadcast'>) {
  const running = new Map<string, WorkspaceImageTaskEvent>()
  const eventOf = (target: AssetTarget, facts: Facts): WorkspaceImageTaskEvent => ({
    ...entityOf(target),
    entityType: target.kind.entityType,
    [target.kind.idField]: target.entityId,
    ...facts,
  })

  return {
    tell(target: AssetTarget, facts: Facts): void {
      running.delete(facts.taskId)
      channels.broadcast('onCharacterImageTaskEvent', eventOf(target, facts))
    },
    /** Until its end is told. */
    noteRunning(target: AssetTarget, taskId: string): void {
      running.set(taskId, eventOf(target, { taskId, status: 'started' }))
    },
    listRunning: () => [...running.values()],
    isRunningFor: (entity: Record<keyof ImageOwner, string>) =>
      [...running.values()].some(
        ({ projectId, entityType, entityId }) =>
          projectId === entity.projectId && entityType === entity.entityType && entityId === entity.entityId,
      ),
  }
}

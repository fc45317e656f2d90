import { randomUUID } from 'node:crypto'
import type { HostChannels } from '@main/channels/types'
import { logError } from '@main/support/log-error'
import type { AiRunEvent } from '@shared/ai/types'
import type { AiRunMeta, AiRunOutput, AiRunRecord } from '@shared/knowledge/types'

export interface RunRelayOptions {
  channels: Pick<HostChannels, 'broadcast'>
  /** Keeps the run with its project, in place of one with the same id. */
  storeAiRun(projectId: string, run: AiRunRecord): void
  /** Moves the media to lasting addresses. */
  archiveRunOutput(output: AiRunOutput): Promise<AiRunOutput>
}

export type RunRelay = ReturnType<typeof createRunRelay>

/** Keeps finished runs and tells every window of them. It never fails its caller. */
export function createRunRelay({ channels, storeAiRun, archiveRunOutput }: RunRelayOptions) {
  function publish(event: AiRunEvent): void {
    try {
      storeAiRun(event.projectId, event.meta)
    } catch (error) {
      logError('[ai] storing a run failed:', error)
    }
    channels.broadcast('onAiRunEvent', event)
  }

  function emitAiRunEvent(event: AiRunEvent): void {
    const { projectId, meta } = event
    if (!projectId.trim()) return
    publish(event)
    if (!meta.output?.media?.length) return
    archiveRunOutput(meta.output)
      .then((output) => publish({ projectId, meta: { ...meta, output } }))
      // The first record stays, with the links as the provider gave them.
      .catch(() => {})
  }

  return {
    emitAiRunEvent,
    /** Gives the run its id and emits it. */
    recordRun(meta: AiRunMeta): AiRunRecord {
      const record = { id: randomUUID(), ...meta }
      emitAiRunEvent({ projectId: meta.projectId, meta: record })
      return record
    },
  }
}

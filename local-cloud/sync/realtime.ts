import { randomUUID } from 'node:crypto'
import type { CloudProjectRecord, WorkspaceRealtimeEvent } from '@shared/cloud-sync/wire'
import { createEventStreams } from '../event-streams'
import type { Answer } from '../http'
import type { WorkRevision } from './changes'

/** A machine asks for the named records in an address, which cannot be long. Without names it asks for all changes. */
const MAX_NAMED_RECORDS = 50

const frame = (event: WorkspaceRealtimeEvent) => `data: ${JSON.stringify(event)}\n\n`

/** After a restoration, the revisions that are made anew are news. */
const START = randomUUID()

function revisionFrame({ cloudProjectId }: CloudProjectRecord, { revision, deviceId, changed }: WorkRevision): string {
  const changedEntities = changed.map(({ entityType, entityId }) => ({ entityType, entityId }))
  return frame({
    eventId: `${START}:${cloudProjectId}:${revision}`,
    cursor: String(revision),
    type: 'workspace_patch_available',
    deviceId,
    cloudProjectId,
    payload: { changedEntities: changedEntities.length > MAX_NAMED_RECORDS ? [] : changedEntities },
  })
}

/** Tells those who have a work open what happens to it. */
export function createRealtime() {
  const streams = createEventStreams()

  return {
    /** First what was missed, then what happens. */
    serve: (work: CloudProjectRecord, missed: readonly WorkRevision[], answer: Answer) =>
      streams.serve(
        work.cloudProjectId,
        answer,
        missed.map((made) => revisionFrame(work, made)),
      ),

    announceRevision: (work: CloudProjectRecord, made: WorkRevision) =>
      streams.send(work.cloudProjectId, revisionFrame(work, made)),

    /** What no revision records. Whoever is not listening learns it from the next read. */
    announce(
      { cloudProjectId, revision }: CloudProjectRecord,
      event: Pick<WorkspaceRealtimeEvent, 'type' | 'deviceId' | 'payload'>,
    ): void {
      streams.send(cloudProjectId, frame({ eventId: randomUUID(), cursor: String(revision), cloudProjectId, ...event }))
    },
  }
}

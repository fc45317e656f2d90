import { randomUUID } from 'node:crypto'
import type { CloudProjectRecord, WorkspaceRealtimeEvent } from '@shared/cloud-sync/wire'
import { MEMBERSHIPS } from '../accounts'
import { createEventStreams } from '../event-streams'
import { createFileStore } from '../file-store'
import type { Answer } from '../http'
import type { Exchange } from '../route'
import type { Account, StateStore } from '../state'
import { createAssets } from './assets'
import { createChanges, type WorkRevision } from './changes'
import { createComments } from './comments'
import { openSyncDatabase } from './database'
import { createMembers } from './members'
import { createProduction } from './production'
import { createSignedAddresses } from './signed-addresses'
import { createWorks, type Member } from './works'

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
function createRealtime() {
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

/** The account at the device and in the team that the request names. */
export function memberOf({ request: { headers } }: Exchange, { id: userId }: Account): Member {
  const team = MEMBERSHIPS.find(({ teamId }) => teamId === headers['x-team-id'])
  return { userId, teamId: team?.teamId ?? '', deviceId: String(headers['x-device-id'] ?? '') }
}

export type WorkspaceSync = ReturnType<typeof createWorkspaceSync>

/** The works that machines share: their records in one database, and their files beside it. */
export function createWorkspaceSync({ state }: StateStore, dataDir?: string) {
  const db = openSyncDatabase(dataDir)
  const realtime = createRealtime()
  const changes = createChanges(db, realtime.announceRevision)
  const assets = createAssets(db, changes)
  const files = createFileStore(dataDir, 'media')
  const members = createMembers(db)

  return {
    db,
    works: createWorks(db),
    members,
    production: createProduction(db, changes, members),
    comments: createComments(db),
    addresses: createSignedAddresses(state.signingKey),
    realtime,
    changes,
    assets,
    files,
    accounts: () => state.accounts.map(({ id, name }) => ({ id, name })),
    nameOf: (userId: string) => state.accounts.find(({ id }) => id === userId)?.name ?? '',
    close: () => db.close(),
  }
}

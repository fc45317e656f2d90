import { MEMBERSHIPS } from '../accounts'
import { createFileStore } from '../file-store'
import type { Exchange } from '../route'
import type { Account, StateStore } from '../state'
import { createAssets } from './assets'
import { createChanges } from './changes'
import { createComments } from './comments'
import { openSyncDatabase } from './database'
import { createMembers } from './members'
import { createProduction } from './production'
import { createRealtime } from './realtime'
import { createSignedAddresses } from './signed-addresses'
import { createWorks, type Member } from './works'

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

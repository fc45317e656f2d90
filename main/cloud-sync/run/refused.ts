import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { entityKey, type SyncedEntityType } from '@shared/cloud-sync/entity-types'
import { CloudWorkspaceHttpError, isCloudWorkspaceProjectArchivedError } from '../answers'
import type { OutboxInput } from '../state/outbox'

const STYLE: SyncedEntityType = 'visual_style_profile'

/** A team's style travels alone: see `TYPES_BESIDE_TEAM_GRAPH`. */
export const isTeamStyle = ({ writeScope, changes }: OutboxInput): boolean =>
  writeScope !== undefined && changes.length > 0 && changes.every(({ entityType }) => entityType === STYLE)

/** How a cloud answers a kind of record that it does not take from a team. */
export const isTypeRefusal = (error: unknown): boolean =>
  error instanceof CloudWorkspaceHttpError &&
  [400, 403, 413, 415, 422].includes(error.status) &&
  !isCloudWorkspaceProjectArchivedError(error)

/** A refused patch in two, so that what the cloud does not object to gets there. Empty when there is nothing to part. */
export function partsOf({ listOrder, ...patch }: OutboxInput): OutboxInput[] {
  const { changes } = patch
  if (listOrder && changes.length > 0) return [patch, { ...patch, changes: [], listOrder }]
  if (changes.length < 2) return []
  const middle = changes.length >> 1
  return [changes.slice(0, middle), changes.slice(middle)].map((half) => ({ ...patch, changes: half }))
}

/** What the cloud has refused by itself, until it changes. It then travels apart from everything else. */
export function createRefusedChanges() {
  /** By project, the hashes by record. */
  const projects = new Map<string, Map<string, string>>()

  return {
    has: (change: WorkspaceEntityChange) =>
      projects.get(change.projectId)?.get(entityKey(change)) === change.payloadHash,

    /** Only a record that was alone is to blame. */
    noteRefused({ projectId, changes: [change, ...others], listOrder }: OutboxInput): void {
      if (!change || others.length > 0 || listOrder) return
      const held = projects.get(projectId) ?? new Map<string, string>()
      projects.set(projectId, held.set(entityKey(change), change.payloadHash))
    },

    /** With one of them accepted, those that refer to it may pass as well. */
    noteAccepted({ projectId, changes }: OutboxInput): void {
      if (changes.some((change) => projects.get(projectId)?.has(entityKey(change)))) projects.delete(projectId)
    },

    forget: (projectId: string) => void projects.delete(projectId),
  }
}

/*
 * Adds a step to the workspace store that looks for deleted pictures after a load. What it infers
 * goes through one `writeRecords` call, which journals the deletions, takes the paths out of the
 * rows and answers the patches for the changed cards. A failure is logged and does not fail the
 * load.
 */
import { logWarning } from '@main/support/log-error'
import type { WorkspaceStore } from '@main/workspace/store'
import { nowIso, uniqueBy } from '@shared/values'
import { createPagePatch } from '../pull/page-patch'
import {
  type DeletedImageReference,
  inferWorkspaceImageDeletionsFromAssetTombstones,
  persistWorkspaceImageTombstoneReconciliation,
} from './tombstones'

/** Looks once, after the first load, for listed pictures that the cloud has deleted. */
export function startImageReconciliation({
  steps,
  writeRecords,
}: Pick<WorkspaceStore, 'steps' | 'writeRecords'>): void {
  let isDone = false

  const reconcile = (references: readonly DeletedImageReference[]) =>
    writeRecords((db) => {
      persistWorkspaceImageTombstoneReconciliation(db, references)
      // A card that lists two deleted pictures has two references but needs only one patch.
      const records = uniqueBy(references, ({ projectId, targetType, targetId }) =>
        [projectId, targetType, targetId].join('\0'),
      )
      const patches = records.map(({ projectId, targetType: entityType, targetId: entityId }) =>
        createPagePatch(db, projectId, [{ op: 'upsert', entityType, entityId, updatedAt: nowIso() }]),
      )
      return { patches }
    })

  steps.add('image-reconciliation', {
    async afterLoad(db) {
      if (isDone) return
      // Set before the wait, so that a second load cannot start another pass meanwhile. A pass
      // that fails is not repeated either.
      isDone = true
      const references = inferWorkspaceImageDeletionsFromAssetTombstones(db)
      if (references.length === 0) return
      const heading = '[workspace-image-authority] legacy tombstone'
      await reconcile(references).then(
        () => console.info(`${heading}s reconciled`, references.length),
        (error) => logWarning(`${heading} reconciliation of ${references.length} failed:`, error),
      )
    },
  })
}

// A card can still list a picture that was deleted elsewhere, as when it stays for what its author has done meanwhile. Where
// the file was never opened nobody can show it any more, and the card would wait for it for ever.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { CloudImageDeletion } from '@shared/cloud-sync/wire'
import { slashedPath } from '@shared/images/references'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { cloudEntityToPatch } from '../entities/model'
import { upsertWorkspaceEntityRow } from '../entities/rows'
import { readCloudAssetRecord } from '../files/records'
import { clearMissingLocalWorkspaceAssetReferences } from '../run/missing-files'

/** Answers the cards that have changed by it. They are sent like any other. */
export function dropUnreachableImages(
  db: SqliteDatabase,
  projectId: string,
  deletions: readonly CloudImageDeletion[],
  localFileExists: (localPath: string) => boolean,
): WorkspaceEntityChange[] {
  // The path of a picture that was moved still has a record.
  const isUnreachable = ({ status, localPath }: CloudImageDeletion) =>
    status !== 'restored' &&
    localPath !== '' &&
    !localFileExists(slashedPath(localPath)) &&
    !readCloudAssetRecord(db, projectId, slashedPath(localPath))
  const unreachable = deletions.filter(isUnreachable)
  if (unreachable.length === 0) return []
  const records = unreachable.map(({ targetType: entityType, targetId: entityId }) => ({ entityType, entityId }))
  const cards = buildWorkspaceCloudEntities(db, projectId, { records }).map((card) => cloudEntityToPatch(card))
  const paths = new Set(unreachable.map(({ localPath }) => slashedPath(localPath)))
  const changes = clearMissingLocalWorkspaceAssetReferences(cards, paths)
  return changes.filter((change, index) => change !== cards[index] && upsertWorkspaceEntityRow(db, change))
}

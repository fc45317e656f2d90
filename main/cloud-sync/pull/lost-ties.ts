import type { SqliteDatabase } from '@main/support/sqlite'
import { nameOfRecord } from '@shared/changes/record-texts'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { asRecord, asText } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { semanticHashOf } from '../entities/model'
import { readTiesOf } from '../entities/rows'
import { isUnchangedSinceSync, readSyncRow } from '../state/dirty'
import type { PullNews } from './news'
import { logTexts } from './replaced-record'

/**
 * A character or an organisation that somebody else deletes takes its relations along, also those that were written here
 * and never sent, as all of a team's are. Their texts go into the sync log. Call it while the records are still here.
 */
export function logLostTies(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly WorkspaceCloudEntity[],
): PullNews[] {
  const nameOf = (entityType: string, entityId: unknown) => {
    const records = [{ entityType, entityId: asText(entityId) }]
    return nameOfRecord(buildWorkspaceCloudEntities(db, projectId, { records })[0]?.payload) || '未命名'
  }
  const namesOfEnds = ({ payload }: WorkspaceCloudEntity) => {
    const { fromCharacterId, toCharacterId, characterId, organizationId } = asRecord(payload)
    return fromCharacterId
      ? [nameOf('character', fromCharacterId), nameOf('character', toCharacterId)]
      : [nameOf('character', characterId), nameOf('organization', organizationId)]
  }
  return entities.flatMap((entity) => {
    const records = entity.deleted ? readTiesOf(db, entity) : []
    if (records.length === 0) return []
    const unsent = buildWorkspaceCloudEntities(db, projectId, { records }).filter(
      (tie) => !isUnchangedSinceSync(readSyncRow(db, projectId, tie), semanticHashOf(tie)),
    )
    if (unsent.length === 0) return []
    const name = nameOf(entity.entityType, entity.entityId)
    for (const tie of unsent) {
      logTexts(db, projectId, `“${name}”已在别处删除，本机写的关系“${namesOfEnds(tie).join('—')}”随之删除`, tie.payload)
    }
    return [{ kind: 'untied', payload: { name } }]
  })
}

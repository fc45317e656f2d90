import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { openSeededWorkspace, openTestWorkspace } from '@main/workspace/testing'
import type { WorkspaceCloudEntity, WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { entityKey, STORY_STATE_TYPES, WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'
import { FULL_LIBRARY } from '@shared/testing/full-library'
import { expect, it } from 'vitest'
import { upsertCloudAssetRecord } from '../files/records'
import { buildWorkspaceCloudEntities } from './build'
import { localizeCloudEntityForProject } from './localize'
import { cloudEntityToPatch } from './model'
import { upsertWorkspaceEntityRow } from './rows'

const TIME = '2025-03-04T05:06:07.000Z'

const aChange = (entityType: string, entityId: string, payload: object): WorkspaceEntityChange => ({
  op: 'upsert',
  projectId: 'p1',
  entityType,
  entityId,
  payload,
  payloadHash: '',
  updatedAt: TIME,
})

/** A machine whose project `p1` has records of every type. */
async function openFirst(): Promise<SqliteDatabase> {
  const { store } = await openSeededWorkspace(FULL_LIBRARY)
  const db = await store.ensureWorkspaceDb()
  const state = { chapterIndex: 3, plantedChapter: 3, establishedChapter: 3, deadlineChapter: 9, mustComply: false }
  for (const type of STORY_STATE_TYPES) {
    const lists = { knowledge: ['信'], clues: [{ clue: '信' }], events: ['夜访'], exceptions: ['雾'] }
    upsertWorkspaceEntityRow(db, aChange(type, `${type}-1`, { ...state, ...lists, characterId: '林晚' }))
  }
  const image = { sha256: 'a'.repeat(64), size: 9, mime: 'image/png', objectKey: 'o', assetId: 'cloud-1' }
  const place = { projectId: 'p1', kind: 'character-image', localPath: 'assets/projects/p1/misc/a.png', entityId: 'x' }
  upsertCloudAssetRecord(db, { id: 'asset-1', ...place, ...image, updatedAt: TIME })
  return db
}

const openSecond = () => openTestWorkspace().store.ensureWorkspaceDb()

const hashesOf = (entities: WorkspaceCloudEntity[]) =>
  Object.fromEntries(entities.map((entity) => [entityKey(entity), entity.payloadHash]))

/** Answers the records that found no place. */
function pull(db: SqliteDatabase, entities: WorkspaceCloudEntity[], localProjectId = 'p1'): string[] {
  const received: WorkspaceCloudEntity[] = JSON.parse(JSON.stringify(entities))
  return inTransaction(db, () =>
    received
      .map((entity) => localizeCloudEntityForProject(entity, { localProjectId, remoteProjectId: 'p1' }))
      .filter((entity) => !upsertWorkspaceEntityRow(db, cloudEntityToPatch(entity)))
      .map(entityKey),
  )
}

it('makes the same record of every type on a second machine', async () => {
  const sent = buildWorkspaceCloudEntities(await openFirst(), 'p1')
  expect(new Set(sent.map(({ entityType }) => entityType))).toEqual(new Set(WORKSPACE_CLOUD_SYNC_ENTITY_TYPES))
  const second = await openSecond()
  expect(pull(second, sent)).toEqual([])
  expect(hashesOf(buildWorkspaceCloudEntities(second, 'p1'))).toEqual(hashesOf(sent))
})

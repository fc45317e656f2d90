import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { describe, expect, it } from 'vitest'
import { toEntity } from '../entities/model'
import { upsertCloudAssetRecord } from '../files/records'
import { openBoundWorkspace } from '../testing'
import { readWorkspaceCloudProjectBinding } from './binding'
import { readSyncRow, settleDirtyEntities } from './dirty'
import { markBoundProjectPulled, markProjectPushed } from './settled'
import { recordWorkspaceImageEntitySyncSnapshot } from './snapshots'

const book = () =>
  aPayload({ chapters: [aChapter({ content: '<p>雾</p>' })], characters: [aCharacter({ id: 'hero', role: '主角' })] })
const HERO = { entityType: 'character', entityId: 'hero' }

const setRole = (db: SqliteDatabase, role: string) => db.prepare('UPDATE characters SET role = ?').run(role)
const push = (db: SqliteDatabase, syncedEntities: WorkspaceCloudEntity[], revision = 2) =>
  markProjectPushed(db, { localProjectId: 'p1', cloudProjectId: 'cloud-1', revision, cursor: '', syncedEntities })

describe('what has to be sent', () => {
  it('is nothing after the import, nor for a change that was taken back', async () => {
    const { db } = await openBoundWorkspace('personal', book())
    expect(settleDirtyEntities(db, 'p1')).toEqual([])
    setRole(db, '配角')
    setRole(db, '主角')
    expect(settleDirtyEntities(db, 'p1')).toEqual([])
    expect(readSyncRow(db, 'p1', HERO)).toMatchObject({ dirty: false })
  })

  it('stays when the record is edited while its earlier version is on the way, even back to the version before', async () => {
    const { db } = await openBoundWorkspace('personal', book())
    setRole(db, '配角')
    const sent = settleDirtyEntities(db, 'p1')
    setRole(db, '主角')
    push(db, sent)
    const row = readSyncRow(db, 'p1', HERO)
    expect(row).toMatchObject({ dirty: true, lastRemoteHash: sent[0]?.payloadHash, cloudRevision: 2 })
    const next = settleDirtyEntities(db, 'p1')
    expect(next).toMatchObject([{ payload: { role: '主角' } }])
    push(db, next, 3)
    expect(settleDirtyEntities(db, 'p1')).toEqual([])
  })

  it('is a deletion, once', async () => {
    const { db } = await openBoundWorkspace('team', book())
    db.exec('DELETE FROM characters')
    const sent = settleDirtyEntities(db, 'p1')
    expect(sent).toMatchObject([{ ...HERO, deleted: true, payload: null, deleteIntent: 'explicit-user-action' }])
    push(db, sent)
    expect(settleDirtyEntities(db, 'p1')).toEqual([])
  })
})

describe('a pull', () => {
  const theirs = toEntity({ projectId: 'p1', ...HERO, payload: { role: '反派' } })
  const pulled = { localProjectId: 'p1', cloudProjectId: 'cloud-1', revision: 5, cursor: '', appliedEntities: [theirs] }

  it.each([
    ['writes the record', {}, { dirty: false, payloadHash: theirs.payloadHash }],
    ['leaves a draft', { preserveDirtyEntityKeys: new Set(['character:hero']) }, { dirty: true, payloadHash: 'mine' }],
  ])('that %s knows the version of the cloud', async (_, options, expected) => {
    const { db } = await openBoundWorkspace('personal', book())
    db.exec("UPDATE cloud_sync_entities SET dirty = 1, payload_hash = 'mine' WHERE entity_type = 'character'")
    markBoundProjectPulled(db, { ...pulled, ...options, advanceProjectRevision: false })
    const known = { lastRemoteHash: theirs.payloadHash, lastSeenRevision: 5 }
    expect(readSyncRow(db, 'p1', HERO)).toMatchObject({ ...known, ...expected })
    const binding = { cloudRevision: 1, lastPulledCursor: '1' }
    expect(readWorkspaceCloudProjectBinding(db, 'p1')).toMatchObject(binding)
    markBoundProjectPulled(db, { ...pulled, appliedEntities: [] })
    expect(readWorkspaceCloudProjectBinding(db, 'p1')).toMatchObject({ ...binding, cloudRevision: 5 })
  })
})

it('a removed picture is deleted in the cloud, unless another record shows it', async () => {
  const [gone, moved, kept] = ['gone', 'moved', 'kept'].map((name) => `assets/projects/p1/characters/hero/${name}.png`)
  const characters = [
    aCharacter({ id: 'hero', characterImages: [kept!] }),
    aCharacter({ id: 'other', characterImages: [moved!] }),
  ]
  const { db } = await openBoundWorkspace('team', aPayload({ characters }))
  for (const localPath of [gone!, moved!, kept!]) {
    const id = localPath.split('/').at(-1)!
    upsertCloudAssetRecord(db, {
      ...{ id, projectId: 'p1', kind: 'character-image', localPath, entityId: 'hero' },
      ...{ assetId: id, objectKey: id, sha256: id, size: 1, mime: 'image/png', updatedAt: '' },
    })
  }
  const removed = { ...HERO, explicitRemovedLocalPaths: [gone!, moved!] }
  recordWorkspaceImageEntitySyncSnapshot(db, 'p1', removed)
  // Another change of the same pictures must not take the deletion back.
  recordWorkspaceImageEntitySyncSnapshot(db, 'p1', HERO)
  expect(settleDirtyEntities(db, 'p1')).toMatchObject([{ entityType: 'asset', entityId: 'gone.png', deleted: true }])
})

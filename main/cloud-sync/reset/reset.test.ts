/*
 * Runs the reset on a bound workspace from the test helpers, against a stubbed cloud whose answer
 * each test chooses. The entities built from the fresh project serve as a cloud that matches it
 * exactly, and the tests add to that list or take from it. One test lets the cloud have more, the
 * other lets it lack something.
 */
import { editChapter } from '@main/workspace/testing'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { expect, it } from 'vitest'
import type { CloudSyncContext } from '../context'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { toEntity } from '../entities/model'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { readDirtySyncRows } from '../state/dirty'
import { openBoundWorkspace } from '../testing'
import { resetProjectFromCloud } from './reset'

/**
 * Its picture differs from the hero's own, so the hero refers to two images. The refusal below
 * counts on that.
 */
const variant = { id: 'winter', name: '冬装', images: ['assets/projects/p1/characters/hero/2.png'] }
const hero = aCharacter({
  id: 'hero',
  characterImages: ['assets/projects/p1/characters/hero/1.png'],
  appearanceVariants: [variant] as never,
})

async function openTeamBook() {
  const library = aPayload({
    characters: [hero, aCharacter({ id: 'rival' })],
    chapters: [aChapter({ content: '<p>甲</p>' })],
  })
  const book = await openBoundWorkspace('team', library)
  // Built before a test edits anything, so the cloud knows nothing of a later draft.
  const inCloud = buildWorkspaceCloudEntities(book.db, 'p1')
  const backups: string[] = []
  return {
    ...book,
    inCloud,
    backups,
    reset(entities: WorkspaceCloudEntity[], project = {}) {
      const answer = {
        projects: [{ cloudProjectId: 'cloud-1', localProjectId: 'p1', revision: 7, ...project }],
        entities,
        nextRevision: 7,
        nextCursor: '7',
      }
      // Holds just the parts of the context that the reset needs here. The cast hides gaps from
      // the compiler, so a newly used member shows up only as a failure at run time.
      const context = {
        workspace: book.store,
        guards: { assertCanUseBoundWorkspaceCloudProject: async () => {} },
        client: {
          assertCloudWorkspaceSyncContractCompatible: async () => {},
          fetchCloudWorkspaceProjectChanges: async () => answer,
        },
        backups: {
          async createUserDataBackup(path: string) {
            backups.push(path)
            return { path, skipped: false }
          },
        },
      } as unknown as CloudSyncContext
      return resetProjectFromCloud(context, { holdBackDuring: (_, work) => work() }, 'p1')
    },
  }
}

it('takes what the cloud has more, and leaves the drafts of chapters', async () => {
  const { inCloud, load, save, reset, db, backups, stored, store } = await openTeamBook()
  const page = await load()
  editChapter(page, 'c1', { content: '<p>草稿</p>' })
  await save(page)
  const known = inCloud.find(({ entityId }) => entityId === 'rival')!
  const newcomer = toEntity({ ...known, entityId: 'new', payload: { ...asRecord(known.payload), id: 'new' } })
  // Read after the draft is saved, so that the step of one below belongs to the reset alone.
  const generation = store.getCloudSyncGeneration()

  expect(await reset([...inCloud, newcomer])).toMatchObject({
    applied: 1,
    removedLocalEntities: 0,
    preservedDraftEntities: 1,
    backupPath: 'before-cloud-sync',
  })
  expect(backups).toHaveLength(1)
  expect(store.getCloudSyncGeneration()).toBe(generation + 1)
  const { characters, chapters } = (await stored()).workspaces.p1!
  // The cloud still holds the chapter's first text, so this shows that the draft won over it.
  expect([characters.map(({ id }) => id), chapters[0]?.content]).toEqual([['hero', 'rival', 'new'], '<p>草稿</p>'])
  // The draft must still count as unsent, or it would never reach the cloud.
  expect(readDirtySyncRows(db, 'p1').map(({ entityId }) => entityId)).toEqual(['c1'])
  expect(readWorkspaceCloudProjectBinding(db, 'p1')).toMatchObject({ cloudRevision: 7, syncStatus: 'synced' })
})

it('is refused as long as the cloud lacks anything of the asset library, and changes nothing', async () => {
  const { inCloud, reset, db } = await openTeamBook()
  // The hero stays but loses its variant, and the rival is dropped below. Hence characters 2->1,
  // images 2->1 and variants 1->0, with one missing entity, one mismatch, one missing image and
  // one missing variant.
  const withoutVariant = inCloud.map((entity) =>
    entity.entityId === 'hero'
      ? toEntity({ ...entity, payload: { ...asRecord(entity.payload), appearanceVariants: [] } })
      : entity,
  )
  await expect(reset(withoutVariant.filter(({ entityId }) => entityId !== 'rival'))).rejects.toThrow(
    '云端快照会使已确认资产库倒退，已拒绝覆盖本机：人物 2->1，场景组 0->0，场景 0->0，道具 0->0，图片引用 2->1，人物外观组 1->0；缺失实体 1，内容不一致实体 1，缺失图片引用 1，缺失外观组或组内图片 1。请先修复云端版本；本机数据未改动。',
  )
  // Here the entities are complete, and the deletion mark on the project alone leads to the
  // refusal.
  await expect(reset(inCloud, { deletedAt: 'now' })).rejects.toThrow('未找到可同步的云端作品')
  // Had the preparation run, the revision would be 0 and the status syncing.
  expect(readWorkspaceCloudProjectBinding(db, 'p1')).toMatchObject({ cloudRevision: 1, syncStatus: 'synced' })
  // Both refused attempts leave a failed entry in the run log.
  expect(db.prepare('SELECT status, phase FROM cloud_sync_run_log').all()).toEqual(
    Array(2).fill({ status: 'failed', phase: 'cloud-authoritative-reset' }),
  )
})

/*
 * Follows the records of a project from one machine to another: built from the first database,
 * localized, written to the second and built again. Seeded and empty test workspaces stand for the
 * machines, `pull` plays the receiving side, and equal payload hashes show that nothing was lost.
 * Further cases write single changes by hand to check refusals, deletions, list order, the merging
 * of two states, ids that two projects share, and the order in which changes are sent.
 */
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { openSeededWorkspace, openTestWorkspace } from '@main/workspace/testing'
import type { WorkspaceCloudEntity, WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { entityKey, STORY_STATE_TYPES, WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'
import { workflowDocumentDefinitions } from '@shared/stand-ins/workflow-documents'
import { buildRecoveryCopy } from '@shared/storyboard/split-notices'
import { aPayload, aProject } from '@shared/testing/builders'
import { FULL_LIBRARY } from '@shared/testing/full-library'
import { asRecord } from '@shared/values'
import { expect, it } from 'vitest'
import { upsertCloudAssetRecord } from '../files/records'
import { buildWorkspaceCloudEntities, filterPublishableWorkspaceEntities } from './build'
import { applyListOrderOfCloud, readListOrder } from './list-order'
import { localizeCloudEntityForProject, readGlobalIdMaps } from './localize'
import { cloudEntityToPatch } from './model'
import { partitionWorkspacePatchesForReferenceSafePush } from './push-order'
import { deleteWorkspaceEntityRow, upsertWorkspaceEntityRow } from './rows'

const TIME = '2025-03-04T05:06:07.000Z'

/**
 * The change always aims at `p1`. A test that needs another project or operation spreads the
 * result and overrides it.
 */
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
  // One payload serves all story state types, so the loop needs no case for each.
  const state = { chapterIndex: 3, plantedChapter: 3, establishedChapter: 3, deadlineChapter: 9, mustComply: false }
  for (const type of STORY_STATE_TYPES) {
    const lists = { knowledge: ['信'], clues: [{ clue: '信' }], events: ['夜访'], exceptions: ['雾'] }
    upsertWorkspaceEntityRow(db, aChange(type, `${type}-1`, { ...state, ...lists, characterId: '林晚' }))
  }
  // Both `assetId` and `sha256` must be filled: `buildWorkspaceCloudEntities` leaves out a file
  // that lacks either, and the type `asset` would be missing from the first test.
  const image = { sha256: 'a'.repeat(64), size: 9, mime: 'image/png', objectKey: 'o', assetId: 'cloud-1' }
  // The build starts from the paths that records list, so this one has to be named by a record of
  // the seeded library.
  const place = { projectId: 'p1', kind: 'character-image', localPath: 'assets/projects/p1/misc/a.png', entityId: 'x' }
  upsertCloudAssetRecord(db, { id: 'asset-1', ...place, ...image, updatedAt: TIME })
  return db
}

const openSecond = () => openTestWorkspace().store.ensureWorkspaceDb()

const hashesOf = (entities: WorkspaceCloudEntity[]) =>
  Object.fromEntries(entities.map((entity) => [entityKey(entity), entity.payloadHash]))

/** Answers the records that found no place. */
function pull(db: SqliteDatabase, entities: WorkspaceCloudEntity[], localProjectId = 'p1'): string[] {
  // Goes through text as on the way over the network, so members that are undefined get lost here
  // too.
  const received: WorkspaceCloudEntity[] = JSON.parse(JSON.stringify(entities))
  // Entities are written in the order in which they were built. A record whose parent is not there
  // yet is refused and would show up in the answer, so this also checks that parents come first.
  return inTransaction(db, () =>
    received
      .map((entity) => localizeCloudEntityForProject(entity, { localProjectId, remoteProjectId: 'p1' }))
      .filter((entity) => !upsertWorkspaceEntityRow(db, cloudEntityToPatch(entity)))
      .map(entityKey),
  )
}

it('makes the same record of every type on a second machine', async () => {
  const sent = buildWorkspaceCloudEntities(await openFirst(), 'p1')
  // Without this line, a type that the seed lacks would pass the round trip unnoticed. A new
  // entity type therefore needs a seeded record.
  expect(new Set(sent.map(({ entityType }) => entityType))).toEqual(new Set(WORKSPACE_CLOUD_SYNC_ENTITY_TYPES))
  const second = await openSecond()
  expect(pull(second, sent)).toEqual([])
  expect(hashesOf(buildWorkspaceCloudEntities(second, 'p1'))).toEqual(hashesOf(sent))
})

it('leaves the rows of other projects alone, and takes no record without its parent', async () => {
  const first = await openFirst()
  const before = hashesOf(buildWorkspaceCloudEntities(first, 'p1'))
  const shared = ['character', 'scene_location', 'chapter', 'knowledge_document', 'story_world_rule']
  const ids = buildWorkspaceCloudEntities(first, 'p1', { types: shared })
  // The ids exist in `p1`, but the change names `p0`. The write must be refused and the deletion
  // must hit nothing, which the comparison of hashes at the end confirms. The type stands in both
  // pairs so that a failure names it.
  for (const { entityType, entityId, payload } of ids) {
    const change = { ...aChange(entityType, entityId, { ...asRecord(payload), name: '改' }), projectId: 'p0' }
    expect([entityType, upsertWorkspaceEntityRow(first, change)]).toEqual([entityType, false])
    deleteWorkspaceEntityRow(first, { ...change, op: 'delete' })
  }
  // Each has its own reason to be refused: an empty second character, a missing chapter for a
  // document and for an association, a path that climbs out of its folder, and a list in place of
  // a record.
  const orphans = [
    aChange('character_relationship', 'r', { fromCharacterId: 'character-1', toCharacterId: '' }),
    aChange('chapter_parallel_document', 'd', { chapterId: 'gone' }),
    aChange('chapter_asset_association', 'gone', { overrides: {} }),
    aChange('asset', 'a', { assetId: 'a', kind: 'cover', localPath: 'assets/../x' }),
    aChange('character', 'c', []),
  ]
  expect(orphans.filter((change) => upsertWorkspaceEntityRow(first, change))).toEqual([])
  expect(hashesOf(buildWorkspaceCloudEntities(first, 'p1'))).toEqual(before)
})

it('deletes a record of every type, but no work of the library', async () => {
  const db = await openFirst()
  const all = buildWorkspaceCloudEntities(db, 'p1')
  for (const entity of all) deleteWorkspaceEntityRow(db, cloudEntityToPatch(entity, 'delete'))
  // The project record outlives its own deletion, and the reference work stays in the library
  // although its entity was deleted as well.
  expect(buildWorkspaceCloudEntities(db, 'p1').map(entityKey)).toEqual(['project:p1'])
  expect(db.prepare('SELECT id FROM reference_works').pluck().all()).toEqual(['work-1'])
})

it('gives a new record the last place, keeps that of a known one, and follows an order from the cloud', async () => {
  const db = await openFirst()
  const volumeId = db.prepare("SELECT volume_id FROM chapters WHERE id = 'c1'").pluck().get()
  // An imported file may have given its chapters a place of their own.
  const write = (id: string) =>
    upsertWorkspaceEntityRow(db, aChange('chapter', id, { title: id, volumeId, sortOrder: 0 }))
  // Both ask for place 0. The new `c9` still goes last and the known `c2` stays first, which gives
  // `c2`, `c1`, `c9`.
  expect([write('c9'), write('c2')]).toEqual([true, true])
  expect(readListOrder(db, 'p1')).toMatchObject({ chapters: ['c2', 'c1', 'c9'], plotThreads: ['thread-2', 'thread-1'] })
  // `gone` is unknown here and is passed over, while `c1` is not named and moves behind those that
  // are: `c9`, `c2`, `c1`.
  applyListOrderOfCloud(db, 'p1', { chapters: ['c9', 'gone', 'c2'], plotThreads: ['thread-1', 'thread-2'] })
  expect(readListOrder(db, 'p1')).toMatchObject({ chapters: ['c9', 'c2', 'c1'], plotThreads: ['thread-1', 'thread-2'] })

  // The same rule for characters: `new` goes last, and `character-2` keeps the first place
  // although it is written after it.
  upsertWorkspaceEntityRow(db, aChange('character', 'new', { name: '新' }))
  upsertWorkspaceEntityRow(db, aChange('character', 'character-2', { name: '旧' }))
  const order = db.prepare("SELECT id FROM characters WHERE project_id = 'p1' ORDER BY sort_order").pluck()
  expect(order.all()).toEqual(['character-2', 'character-1', 'new'])
})

it('keeps the later of two story states that speak of one thing, on whichever machine', async () => {
  // Two ids for the same character in the same chapter, one day apart, so only one of them may
  // remain.
  const states = ['2025-01-01', '2025-01-02'].map((updatedAt, position) =>
    aChange('story_character_state', `state-${position}`, { characterId: '林晚', chapterIndex: 1, updatedAt }),
  )
  // Run in both orders, each on an empty database: the later state must replace the earlier one,
  // and the earlier one must not displace it when it arrives second.
  for (const order of [states, [...states].reverse()]) {
    const db = await openSecond()
    for (const state of order) upsertWorkspaceEntityRow(db, state)
    expect(db.prepare('SELECT id FROM story_character_state').pluck().all()).toEqual(['state-1'])
  }
})

it('joins what two machines know of extractions, and keeps the receipts of its own jobs', async () => {
  const db = await openFirst()
  const found = (textHash: string, extractedAt: string) => ({ textHash, extractedAt })
  const deleted = (deletedAt: string) => ({ deleted: { props: { 伞: { name: '伞', deletedAt } } } })
  const receipt = { jobId: 'j', resultId: 'r', targets: [], pendingPaths: [], reasons: [] }
  const write = (assetExtractionState: object) =>
    upsertWorkspaceEntityRow(db, aChange('project', 'p1', { assetExtractionState }))
  // This first write stands for what the machine knows itself, the second for what arrives from
  // elsewhere.
  write({
    characters: { c1: found('ours', '2') },
    scenes: { c1: found('ours', '1') },
    autoReceipts: { '[1]': { props: receipt } },
    ...deleted('1'),
  })
  // In `characters`, `c1` ties at `2` and ours stays; in `scenes`, `2` beats our `1`. `c2` is
  // known only to the other side and is added. The receipt is absent here and must survive, and
  // the later deletion time wins.
  write({
    characters: { c1: found('theirs', '2'), c2: found('new', '1') },
    scenes: { c1: found('theirs', '2') },
    ...deleted('2'),
  })
  const [project] = buildWorkspaceCloudEntities(db, 'p1', { types: ['project'] })
  expect(project?.payload).toMatchObject({
    assetExtractionState: {
      characters: { c1: { textHash: 'ours' }, c2: { textHash: 'new' } },
      scenes: { c1: { textHash: 'theirs' } },
      autoReceipts: { '[1]': { props: receipt } },
      ...deleted('2'),
    },
  })
})

it('takes an emptied document for none, and sends no split that is still being written', async () => {
  const db = await openFirst()
  const types = ['chapter_parallel_document', 'workflow_document']
  const build = () =>
    filterPublishableWorkspaceEntities(buildWorkspaceCloudEntities(db, 'p1', { types })).map(entityKey)
  const before = build()
  // Relies on the workflow documents being built last. Their entity id is itself made of volume
  // and document key, so the split yields three parts.
  const emptied = before.at(-1)!
  const [, volumeId, key] = emptied.split(':')
  const { title, defaultContent } = workflowDocumentDefinitions.find((definition) => definition.key === key)!
  const empty = db.prepare('UPDATE workflow_documents SET title = ?, content = ? WHERE volume_id = ? AND doc_key = ?')
  // A document that has the title and content of its definition again counts as emptied, although
  // its row is still there.
  empty.run(title, defaultContent, volumeId, key)
  const cutShort = db.prepare("UPDATE chapter_parallel_documents SET content = ? WHERE id = 'document-1'")
  // The recovery copy marks the split as unfinished. It is still built, and
  // `filterPublishableWorkspaceEntities` then takes it out.
  cutShort.run(buildRecoveryCopy('镜头一'))
  expect(build()).toEqual(before.filter((id) => id !== emptied && !id.endsWith(':document-1')))
})

it('moves a project to its local id, and parts works that only share an id', async () => {
  // This machine already has a `work-1` with another title, so the one that arrives must not
  // overwrite it.
  const { store } = await openSeededWorkspace(
    aPayload({}, { referenceWorks: [{ id: 'work-1', title: '另一部' }], projects: [aProject({ id: 'other' })] }),
  )
  const db = await store.ensureWorkspaceDb()
  const first = await openFirst()
  // Lets all knowledge documents point to the work, to show that the reference follows when the
  // work gets a new id.
  first.prepare('UPDATE knowledge_documents SET metadata_json = ?').run('{"referenceWorkId":"work-1"}')
  const sent = buildWorkspaceCloudEntities(first, 'p1')
  const localization = { localProjectId: 'here', remoteProjectId: 'p1' }
  // The second round meets the copy that the first has written. It must arrive at `work-1-here`
  // again and not part the works once more.
  for (const round of [1, 2]) {
    const { referenceIds, knowledgeIds } = readGlobalIdMaps(db, 'here', sent, () => false)
    expect([round, ...referenceIds]).toEqual([round, ['work-1', 'work-1-here']])
    for (const entity of sent) {
      const local = localizeCloudEntityForProject(entity, { ...localization, referenceIds, knowledgeIds })
      expect([entityKey(entity), upsertWorkspaceEntityRow(db, cloudEntityToPatch(local))]).toEqual([
        entityKey(entity),
        true,
      ])
    }
  }
  // Two titles after two rounds: the local work is unchanged, and the one that arrived exists
  // once.
  expect(db.prepare('SELECT title FROM reference_works ORDER BY id').pluck().all()).toEqual(['另一部', "title 的'值"])
  const workOfDocument = "SELECT DISTINCT metadata_json ->> 'referenceWorkId' FROM knowledge_documents"
  expect(db.prepare(workOfDocument).pluck().all()).toEqual(['work-1-here'])
  const here = JSON.stringify(buildWorkspaceCloudEntities(db, 'here'))
  // Paths within the payloads have to move to the folder of the local project along with the ids.
  expect(here).toContain('assets/projects/here/')
  expect(here).not.toContain('assets/projects/p1/')
})

it('takes a book of the cloud library that two machines of one author have for one work', async () => {
  const work = { id: 'work-1', title: '灯船', metadata: { remoteBookId: 'book' } }
  // Only `there` selects the work, so the entity is built from that project and then judged from
  // the view of `here`.
  const projects = [aProject({ id: 'here' }), aProject({ id: 'there', selectedReferenceWorkIds: ['work-1'] })]
  const { store } = await openSeededWorkspace(aPayload({}, { projects, referenceWorks: [work] }))
  const db = await store.ensureWorkspaceDb()
  const [sent] = buildWorkspaceCloudEntities(db, 'there', { types: ['reference_work'] })
  // An entry in `referenceIds` means that the id is taken by a different work and the newcomer is
  // renamed. No entry means that both are one work.
  const isTaken = (changed: object, isPersonal = true) => {
    const entity = { ...sent!, payload: { ...asRecord(sent!.payload), ...changed } }
    return readGlobalIdMaps(db, 'here', [entity], () => false, isPersonal).referenceIds.has('work-1')
  }
  const elsewhere = { metadata: { remoteBookId: 'book', downloadedAt: TIME } }
  // The download time alone does not part two copies of one author. Without `isPersonal` the same
  // difference does, and another book id or title parts them even for one author.
  expect(isTaken(elsewhere)).toBe(false)
  expect(isTaken(elsewhere, false)).toBe(true)
  expect(isTaken({ metadata: { remoteBookId: 'other' } })).toBe(true)
  expect(isTaken({ metadata: { remoteBookId: 'book' }, title: '另一部' })).toBe(true)
})

it('sends files before what refers to them, and episodes before their items, and deletes them after', () => {
  // The operation serves as the entity id too, so an upsert and a deletion of one type stay
  // distinct in the comparison.
  const change = (entityType: string, op: 'upsert' | 'delete') => ({ ...aChange(entityType, op, {}), op })
  const [card, chapter] = [change('character', 'upsert'), change('chapter', 'upsert')]
  const [file, gone] = [change('asset', 'upsert'), change('asset', 'delete')]
  const [item, goneItem] = [change('outline_item', 'upsert'), change('outline_item', 'delete')]
  // A deleted file waits if a card changes in the same batch, but goes last in `primary` if only a
  // chapter does, and alone if nothing else changes. `deferAssetDeletes` makes it wait in either
  // case. A deleted item goes before its chapter and a new one after it.
  const plans = [
    { changes: [item, chapter, goneItem], primary: [goneItem, chapter, item], deferred: [] },
    { changes: [card, gone, file], primary: [file, card], deferred: [gone] },
    { changes: [chapter, gone, file], primary: [file, chapter, gone], deferred: [] },
    { changes: [gone], primary: [gone], deferred: [] },
    { changes: [gone], deferAssetDeletes: true, primary: [], deferred: [gone] },
    { changes: [chapter, gone], deferAssetDeletes: true, primary: [chapter], deferred: [gone] },
  ]
  // What is left in `options` is empty for the plans without the flag, so those run with the
  // default.
  for (const { changes, primary, deferred, ...options } of plans) {
    const plan = partitionWorkspacePatchesForReferenceSafePush(changes, options)
    expect(plan).toEqual({ primary, deferredAssetDeletes: deferred })
  }
})

import type { SqliteDatabase } from '@main/support/sqlite'
import { editChapter } from '@main/workspace/testing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { CloudProjectRecord, CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { aChapter, aCharacter, aParallelDocument, aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import { describe, expect, it } from 'vitest'
import type { ChangesRequest } from '../client'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { toDeletedEntity, toEntity } from '../entities/model'
import { readOpenCloudWorkspaceConflicts } from '../state/conflicts'
import { readDirtySyncRows, settleDirtyEntities } from '../state/dirty'
import { readWorkspaceCloudSyncLogs } from '../state/logs'
import { aTie, openBoundWorkspace } from '../testing'
import { type PullOptions, pullCloudChangesForBoundProject } from './pull'

const library = () =>
  aPayload({
    characters: [aCharacter({ id: 'hero', role: '主角' }), aCharacter({ id: 'rival', name: '周岚' })],
    worldviewEntries: [{ id: 'port', title: '雾港', content: '旧' }],
    chapters: [aChapter({ content: '<p>初稿</p>' }), aChapter({ id: 'c2', title: '第2章', content: '<p>二</p>' })],
    chapterParallelDocuments: [aParallelDocument({ id: 'split', chapterId: 'c2' })],
  })

async function openBook(ownerType: CloudOwnerType = 'personal') {
  const workspace = await openBoundWorkspace(ownerType, library())
  const { db, store } = workspace
  const guards = { assertCanUseBoundWorkspaceCloudProject: async () => {} }
  let revision = 1

  function record(entityType: string, entityId: string): WorkspaceCloudEntity {
    return buildWorkspaceCloudEntities(db, 'p1', { records: [{ entityType, entityId }] })[0]!
  }
  /** What a teammate has made of the record as it stood when this was called. */
  function edited(entityType: string, entityId: string, fields: object): WorkspaceCloudEntity {
    const known = record(entityType, entityId)
    return toEntity({ ...known, payload: { ...asRecord(known.payload), ...fields } })
  }
  function pull(entities: WorkspaceCloudEntity[], project: Partial<CloudProjectRecord> = {}, options = {}) {
    revision++
    const changes: CloudWorkspaceProjectChanges = {
      projects: [{ cloudProjectId: 'cloud-1', localProjectId: 'p1', revision, ...project } as CloudProjectRecord],
      entities,
      imageDeletions: [],
      cursor: String(revision),
      nextCursor: String(revision),
      nextRevision: revision,
      hasMore: false,
    }
    const context = { workspace: store, guards, client: {}, channels: workspace.channels } as unknown as Parameters<
      typeof pullCloudChangesForBoundProject
    >[0]
    return pullCloudChangesForBoundProject(context, 'cloud-1', { prefetchedProjects: changes, ...options })
  }
  return { ...workspace, record, edited, pull }
}

const deleted = (entityType: string, entityId: string) => toDeletedEntity({ projectId: 'p1', entityType, entityId })
const dirty = (db: SqliteDatabase) =>
  readDirtySyncRows(db, 'p1')
    .map(({ entityType, entityId }) => `${entityType}:${entityId}`)
    .sort()
const toSend = (db: SqliteDatabase) => settleDirtyEntities(db, 'p1').map(({ entityId }) => entityId)

it('takes what only the cloud has changed, and has nothing to send afterwards', async () => {
  const { db, pull, edited, record, load } = await openBook('team')
  const second = record('chapter', 'c2')
  const added = toEntity({ ...second, entityId: 'c3', payload: { ...asRecord(second.payload), id: 'c3' } })
  const result = await pull(
    [edited('character', 'hero', { role: '反派' }), deleted('character', 'rival'), added, deleted('project', 'p1')],
    { listOrder: { chapters: ['c3', 'c1', 'c2'] } },
  )
  expect(result).toMatchObject({ applied: 3, skipped: 1, conflicts: [], nextRevision: 2, nextCursor: '2' })
  const { characters, chapters } = (await load()).workspaces.p1!
  expect(characters.map(({ id, role }) => id + role)).toEqual(['hero反派'])
  expect(chapters.map(({ id }) => id)).toEqual(['c3', 'c1', 'c2'])
  expect(dirty(db)).toEqual([])
  expect(await pull([edited('character', 'hero', {})])).toMatchObject({ applied: 0 })
})

it('passes over a record that cannot be read, names it once, and asks for it again after a start', async () => {
  const { store, channels, edited, db, stored } = await openBook('team')
  const deep = JSON.parse(`{"id":"hero","name":"林晚","x":${'['.repeat(2500)}${']'.repeat(2500)}}`)
  const rival = edited('character', 'rival', { role: '反派' })
  const guards = { assertCanUseBoundWorkspaceCloudProject: async () => {} }

  function start(hero: WorkspaceCloudEntity) {
    const projects = [{ cloudProjectId: 'cloud-1', localProjectId: 'p1', revision: 2 }]
    const client = {
      fetchCloudWorkspaceProjectChanges: async ({ sinceRevision, targetedEntities }: ChangesRequest) => {
        const entities = targetedEntities?.length ? [hero] : sinceRevision === 1 ? [hero, rival] : []
        return { projects, entities, nextRevision: 2 }
      },
    }
    const context = { workspace: store, guards, client, channels }
    return (options?: PullOptions) =>
      pullCloudChangesForBoundProject(
        context as unknown as Parameters<typeof pullCloudChangesForBoundProject>[0],
        'cloud-1',
        options,
      )
  }

  const pull = start({ ...edited('character', 'hero', {}), payload: deep, payloadHash: 'deep' })
  let known: string[] = []
  const completeSnapshot: PullOptions['completeSnapshot'] = (_, remote) => {
    known = remote.map(({ entityId }) => entityId)
    return []
  }
  expect(await pull({ completeSnapshot })).toMatchObject({ applied: 1 })
  expect(known).toEqual(['hero', 'rival'])
  await pull()
  expect((await stored()).workspaces.p1!.characters).toMatchObject([{ role: '主角' }, { role: '反派' }])
  const notices = channels.events('onWorkspacePatch').flatMap(({ notice }) => notice ?? [])
  expect(notices).toEqual([expect.stringMatching('“林晚”无法读取')])
  expect(toSend(db)).toEqual([])

  const pullAfterUpdate = start(edited('character', 'hero', { role: '信使' }))
  expect(await pullAfterUpdate()).toMatchObject({ applied: 1 })
  expect((await stored()).workspaces.p1!.characters[0]).toMatchObject({ role: '信使' })
})

it('takes up what came before the record that it belongs to, in its newest version', async () => {
  const { db, pull, record, stored } = await openBook()
  const made = (entityType: string, entityId: string, payload: object) =>
    toEntity({ projectId: 'p1', entityType, entityId, payload })
  const copyOf = (entityType: string, known: string, id: string, fields: object = {}) =>
    made(entityType, id, { ...asRecord(record(entityType, known).payload), id, ...fields })
  const tie = (id: string, description = '') =>
    made('character_relationship', id, { ...aTie('hero', 'new', id), description })
  const documents = copyOf('chapter_parallel_document', 'split', 'split-3', { chapterId: 'c3' })
  const pictures = made('chapter_asset_association', 'c3', { overrides: { includedCharacterIds: ['hero'] } })

  const early = [tie('kept'), tie('edited', '旧'), tie('gone'), documents, pictures]
  expect(await pull(early)).toMatchObject({ applied: 0, skipped: 5 })
  expect(await pull([tie('edited', '新'), deleted('character_relationship', 'gone')])).toMatchObject({ skipped: 1 })
  const parents = [copyOf('chapter', 'c2', 'c3'), copyOf('character', 'rival', 'new')]
  expect(await pull(parents, {}, { targetedEntities: parents })).toMatchObject({ applied: 2 })
  expect(await pull([])).toMatchObject({ applied: 4, conflicts: [] })
  const { characterRelationships, chapterParallelDocuments, chapters } = (await stored()).workspaces.p1!
  expect(characterRelationships.map(({ id, description }) => id + description).sort()).toEqual(['edited新', 'kept'])
  expect(chapterParallelDocuments.map(({ id }) => id)).toContain('split-3')
  expect(chapters[2]).toMatchObject({ assetAssociationOverrides: { includedCharacterIds: ['hero'] } })
  expect(dirty(db)).toEqual([])
  expect(await pull([])).toMatchObject({ applied: 0, skipped: 0 })
})

it('lays a change of pictures over a teammate’s record when nobody knows what both began with', async () => {
  const image = (name: string) => `assets/projects/p1/characters/hero/${name}.png`
  const { db, pull, edited, record } = await openBook('team')
  const setImages = db.prepare("UPDATE characters SET character_images_json = ? WHERE id = 'hero'")
  setImages.run(JSON.stringify([image('old'), image('gone')]))
  const theirs = edited('character', 'hero', { description: '队友写的' })
  db.prepare(
    `INSERT INTO cloud_sync_image_publications (project_id, entity_type, entity_id, state, operation_id, operation_kind,
      operation_images_json, operation_removed_images_json, updated_at)
    VALUES ('p1', 'character', 'hero', 'pending', 'o1', 'remove', ?, ?, '')`,
  ).run(JSON.stringify([image('new')]), JSON.stringify([image('gone')]))
  db.prepare("DELETE FROM cloud_sync_agreed WHERE entity_id = 'hero'").run()
  await pull([theirs])
  const expected = { description: '队友写的', characterImages: [image('old'), image('new')] }
  expect(record('character', 'hero').payload).toMatchObject(expected)
  expect(toSend(db)).toEqual(['hero'])
})

it('keeps a card that somebody deletes while a picture is drawn for it, and sends it again', async () => {
  const { db, store, pull, record } = await openBook('team')
  store.steps.add('test', { isAwaited: ({ entityId }) => entityId === 'hero' })
  await pull([deleted('character', 'hero'), deleted('character', 'rival')])
  expect([record('character', 'hero'), record('character', 'rival')]).toMatchObject([{ entityId: 'hero' }, undefined])
  expect(toSend(db)).toEqual(['hero'])
})

it('keeps the words of relations that go with a character whom somebody else deletes', async () => {
  const { db, load, save, stored, pull } = await openBook('team')
  const page = await load()
  page.workspaces.p1!.characterRelationships.push({ ...aTie('hero', 'rival'), description: '少年时同船' })
  await save(page)
  await pull([deleted('character', 'rival')])
  expect((await stored()).workspaces.p1!.characterRelationships).toEqual([])
  expect(readWorkspaceCloudSyncLogs(db, 'p1').map(({ error }) => error)).toContainEqual(
    expect.stringMatching(/“周岚”已在别处删除.*“林晚—周岚”.*少年时同船/s),
  )
})

it('keeps a voice that was added here while a teammate edited the character, and sends it', async () => {
  const { db, pull, edited, record } = await openBook('team')
  const voice = (id: string, createdAt: string) => ({
    id,
    audioPath: `assets/projects/p1/characters/hero/voices/${id}.mp3`,
    createdAt,
  })
  // The teammate's clock runs ahead.
  const [known, added] = [voice('known', '2101-01-01T00:00:00.000Z'), voice('added', '2100-01-01T00:00:00.000Z')]
  await pull([edited('character', 'hero', { voiceReference: known })])
  const theirs = edited('character', 'hero', { description: '队友写的', voiceReference: null })
  db.prepare("UPDATE characters SET voice_reference_json = ?, voice_reference_history_json = ? WHERE id = 'hero'").run(
    JSON.stringify(added),
    JSON.stringify([known]),
  )
  await pull([theirs])
  expect(record('character', 'hero').payload).toMatchObject({
    description: '队友写的',
    voiceReference: { id: 'added' },
    voiceReferenceHistory: [],
  })
  expect(toSend(db)).toEqual(['hero'])
})

it('asks about the text that the team has now, also when it is an earlier one', async () => {
  const { db, pull, edited } = await openBook('team')
  const [first, second, same] = ['<p>一</p>', '<p>二</p>', '<p>我的</p>'].map((content) =>
    edited('chapter', 'c1', { content }),
  )
  db.exec("UPDATE chapters SET content = '<p>我的</p>' WHERE id = 'c1'")
  const asked: unknown[] = []
  for (const theirs of [first!, second!, first!, same!]) {
    await pull([theirs])
    asked.push(readOpenCloudWorkspaceConflicts(db, 'p1').map(({ remotePayload }) => asRecord(remotePayload).content))
  }
  expect(asked).toEqual([['<p>一</p>'], ['<p>二</p>'], ['<p>一</p>'], []])
})

describe('when both sides have changed a record', () => {
  type Book = Awaited<ReturnType<typeof openBook>>
  type Edit = (workspace: WorkspacePayload['workspaces'][string], page: WorkspacePayload) => void
  const rename: Edit = ({ characters }) => (characters[0]!.name = '林夜')
  const forget: Edit = ({ characters }) => characters.shift()
  const rewrite: Edit = ({ worldviewEntries }) => (worldviewEntries[0]!.content = '我的')
  const write: Edit = (_, page) => editChapter(page, 'c1', { content: '<p>我的</p>' })
  const dropChapter: Edit = ({ chapters }) => chapters.shift()
  const editSplit: Edit = ({ chapterParallelDocuments }) => (chapterParallelDocuments[0]!.content = '<p>改</p>')
  const theirText = ({ edited }: Book) => edited('chapter', 'c1', { content: '<p>队友的</p>' })
  const theirRole = ({ edited }: Book) => edited('character', 'hero', { role: '反派' })

  const hero = ({ characters }: WorkspacePayload['workspaces'][string]) =>
    characters.filter(({ id }) => id === 'hero').map(({ name, role }) => name + role)
  const text = ({ chapters }: WorkspacePayload['workspaces'][string]) => chapters.map(({ content }) => content)
  const world = ({ worldviewEntries }: WorkspacePayload['workspaces'][string]) => worldviewEntries[0]!.content

  it.each<[string, CloudOwnerType, Edit, (book: Book) => WorkspaceCloudEntity, Record<string, unknown>]>([
    [
      "joins a teammate's change of a card with the one made here, and sends both",
      'team',
      rename,
      theirRole,
      { hero: ['林夜反派'], open: 0, sends: ['hero'], log: [] },
    ],
    [
      'takes the name that a teammate has given, and keeps the other in the log',
      'team',
      ({ characters }) => (characters[0]!.name = 'Alice'),
      ({ edited }) => edited('character', 'hero', { name: '晚晚', role: '反派' }),
      {
        hero: ['晚晚反派'],
        sends: [],
        log: [
          expect.stringMatching('^“Alice → 晚晚”已在别处改名；'),
          expect.stringMatching('“晚晚”在两处都改过，已采用云端的版本。本机原来的内容：Alice$'),
        ],
      },
    ],
    [
      'keeps a card that somebody deletes while another writes in it, and sends it again',
      'team',
      rename,
      () => deleted('character', 'hero'),
      { hero: ['林夜主角'], sends: ['hero'], log: [expect.stringContaining('“林夜”已在别处删除')] },
    ],
    [
      'joins the new title of a personal chapter with the text that was written elsewhere',
      'personal',
      (_, page) => editChapter(page, 'c1', { title: '新题' }),
      theirText,
      { titles: ['新题', '第2章'], text: ['<p>队友的</p>', '<p>二</p>'], versions: [], sends: ['c1'] },
    ],
    [
      'keeps a long text in several entries, the first of them on top',
      'personal',
      ({ worldviewEntries }) => (worldviewEntries[0]!.content = `${'长'.repeat(1800)}尾`),
      ({ edited }) => edited('worldview_entry', 'port', { content: '队友' }),
      { world: '队友', log: [expect.stringMatching(/（1\/2）：长{1800}$/), expect.stringMatching(/（2\/2）：尾$/)] },
    ],
    ['brings back a card that was deleted here', 'personal', forget, theirRole, { hero: ['林晚反派'], sends: [] }],
    [
      'keeps the setting of a team project',
      'team',
      rewrite,
      ({ edited }) => edited('worldview_entry', 'port', { content: '队友' }),
      { world: '我的', open: 0 },
    ],
    [
      'keeps the draft of a team chapter, and asks',
      'team',
      write,
      theirText,
      { text: ['<p>我的</p>', '<p>二</p>'], open: 1, sends: ['c1'] },
    ],
    [
      'takes the text of a personal chapter, and keeps the other as a version',
      'personal',
      write,
      theirText,
      { text: ['<p>队友的</p>', '<p>二</p>'], versions: ['<p>我的</p>'], open: 0 },
    ],
    [
      'keeps the de-AI text of a personal chapter likewise, and leaves its manuscript alone',
      'personal',
      (_, page) => editChapter(page, 'c1', { humanizedContent: '我的' }),
      ({ edited }) => edited('chapter', 'c1', { humanizedContent: '队友的' }),
      {
        text: ['<p>初稿</p>', '<p>二</p>'],
        versions: ['<p>我的</p>'],
        log: [expect.stringContaining('（去 AI 版）”的正文在别处也改过')],
      },
    ],
    [
      'keeps a chapter whose documents nobody has sent',
      'personal',
      editSplit,
      () => deleted('chapter', 'c2'),
      { text: ['<p>初稿</p>', '<p>二</p>'], open: 1 },
    ],
    [
      'takes the storyboard of a personal chapter, and keeps the other beside it',
      'personal',
      editSplit,
      ({ edited }) => edited('chapter_parallel_document', 'split', { title: '分镜', content: '<p>队友的</p>' }),
      { splits: ['分镜<p>队友的</p>', expect.stringMatching(/（冲突副本）<p>改<\/p>$/)], log: [] },
    ],
    [
      'lets a chapter go that was deleted on both sides',
      'personal',
      dropChapter,
      () => deleted('chapter', 'c1'),
      { text: ['<p>二</p>'], open: 0 },
    ],
  ])('%s', async (_, ownerType, edit, theirs, expected) => {
    const book = await openBook(ownerType)
    const remote = theirs(book)
    const page = await book.load()
    edit(page.workspaces.p1!, page)
    await book.save(page)
    await book.pull([remote])
    const workspace = (await book.stored()).workspaces.p1!
    expect({
      hero: hero(workspace),
      text: text(workspace),
      titles: workspace.chapters.map(({ title }) => title),
      world: world(workspace),
      versions: workspace.chapterVersions.map(({ content }) => content),
      splits: workspace.chapterParallelDocuments.map(({ title, content }) => title + content),
      open: readOpenCloudWorkspaceConflicts(book.db, 'p1').length,
      sends: toSend(book.db),
      log: readWorkspaceCloudSyncLogs(book.db, 'p1').flatMap(({ error }) => error || []),
    }).toMatchObject(expected)
    // The same version does not ask again, and changes nothing more.
    expect(await book.pull([remote])).toMatchObject({ applied: 0 })
    expect((await book.stored()).workspaces.p1).toEqual(workspace)
  })
})

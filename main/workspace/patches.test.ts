import type { SqliteDatabase } from '@main/support/sqlite'
import { chapterKey } from '@shared/chapters/chapter-key'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { normalizeFusionWorkspaceState } from '@shared/fusion/state'
import { aChapter, aCharacter, aKnowledgeDocument, anOutlineItem, aPayload, aVolume } from '@shared/testing/builders'
import { textFingerprint } from '@shared/text/fingerprint'
import { withPagePatch } from '@shared/workspace/patch'
import type { OverwrittenText } from '@shared/workspace/types'
import { expect, it } from 'vitest'
import { accepted, aMutation, editChapter, openSeededWorkspace } from './testing'

const openLibrary = () =>
  openSeededWorkspace(
    aPayload({
      characters: [aCharacter({ id: 'hero', name: '林晚', role: '主角' })],
      chapters: [aChapter({ content: '<p>甲</p>', summary: '他逃了。', summarySource: sourceMarkOf('甲') })],
    }),
  )

type Workspace = Awaited<ReturnType<typeof openLibrary>>

/** What a pull does: it writes the row, and tells the pages of the record. */
function writeName({ store }: Workspace, name: string) {
  return store.writeRecords((db) => {
    db.prepare('UPDATE characters SET name = ?').run(name)
    const payload = { ...aCharacter({ id: 'hero', role: '主角' }), name }
    return {
      patches: [
        {
          projectId: 'p1',
          changes: [{ op: 'upsert', entityType: 'character', entityId: 'hero', payload, updatedAt: '' }],
        },
      ],
    }
  })
}

const cards = (db: SqliteDatabase) => db.prepare('SELECT name, role FROM characters').all()

it('lets no page take a record back that the host has written meanwhile', async () => {
  const workspace = await openLibrary()
  const { load, save, store, channels } = workspace
  const db = await store.ensureWorkspaceDb()
  const page = await load()
  await writeName(workspace, '林夜')
  await writeName(workspace, '林晓')
  const [first, second] = channels.events('onWorkspacePatch').map(({ serial }) => serial)

  // It has taken in the first of the two patches, and changed something else.
  const hero = page.workspaces.p1!.characters[0]!
  Object.assign(hero, { name: '林夜', role: '反派' })
  await save({ ...page, __patchSerial: first })
  expect(cards(db)).toEqual([{ name: '林晓', role: '反派' }])

  hero.name = '林晓'
  await save({ ...page, __patchSerial: second })
  hero.name = '林晚'
  await save({ ...page, __patchSerial: second })
  expect(cards(db)).toEqual([{ name: '林晚', role: '反派' }])
})

it('a name over which a page writes without having heard of it is told, but neither its own words nor a book it deletes', async () => {
  const workspace = await openLibrary()
  const { load, save, store } = workspace
  const told: OverwrittenText[] = []
  store.steps.add('test', { keepOverwrittenTexts: (_, texts) => void told.push(...texts) })
  const page = await load()
  await writeName(workspace, '林夜')
  page.workspaces.p1!.characters[0]!.name = '林晚照'
  await save(page)
  expect(told).toEqual([{ projectId: 'p1', name: '林晚照', text: '林夜' }])

  // Another window saves what it has heard from this one.
  const there = await load('there')
  for (const { workspaces } of [page, there]) workspaces.p1!.characters[0]!.role = '反'
  await workspace.channels.invoke('publishWorkspaceSync', structuredClone(page))
  await save(there, 'there')
  page.workspaces.p1!.characters[0]!.role = '反派'
  await save(page)
  await save({ ...page, projects: [], workspaces: {} })
  expect(told).toHaveLength(1)
})

it('what one page saves reaches the others record by record, and their saves leave it alone', async () => {
  const { load, save, store, channels } = await openLibrary()
  const db = await store.ensureWorkspaceDb()
  const here = await load('here')
  const there = await load('there')
  const { chapters, characters, outlineVolumes } = here.workspaces.p1!
  Object.assign(chapters[0]!, { summary: '他回来了。', summarySource: undefined })
  characters[0]!.role = '反派'
  characters.unshift(aCharacter({ id: 'new', name: '新人' }))
  outlineVolumes[0]!.workflowDocuments[0]!.content = '# 计划'
  Object.assign(here.workspaces.p1!, {
    propUnifiedPrefix: '旧物',
    chapters: [...chapters, aChapter({ id: 'c2', volumeId: chapters[0]!.volumeId })],
  })
  await save(here, 'here')
  const { theme, selectedProjectId, appSettings } = here
  const settings = { theme, selectedProjectId, appSettings: { ...appSettings, darkMode: !appSettings.darkMode } }
  await channels.invoke('saveAppSettings', settings, 'here')
  await channels.invoke(
    'mutateWorkspaceBatch',
    { mutations: [aMutation('c1', { title: '渡口', content: '<p>甲乙</p>' })] },
    'here',
  )

  const patches = channels.events('onWorkspacePatch')
  const patched = patches.reduce(withPagePatch, there)
  const stored = await load('later')
  expect(patched.appSettings).toEqual(stored.appSettings)
  const untimed = (value: object) => JSON.stringify(value, (key, member) => (key === 'updatedAt' ? undefined : member))
  expect(JSON.parse(untimed(patched.workspaces))).toEqual(JSON.parse(untimed(stored.workspaces)))
  expect(patches.at(-1)?.writtenBodies).toEqual({ c1: 2 })

  there.workspaces.p1!.characters[0]!.name = '林夜'
  await save(there, 'there')
  expect(cards(db)).toEqual([
    { name: '林夜', role: '反派' },
    { name: '新人', role: expect.any(String) },
  ])
})

it('two pages that write on one board or card at the same moment keep what both have made', async () => {
  const board = normalizeFusionWorkspaceState({ projectKind: 'short-drama', targetEpisodeCount: 12 })
  const payload = aPayload({ fusionWorkspace: board, characters: [aCharacter({ id: 'hero' })] })
  const { load, save, stored } = await openSeededWorkspace(payload)
  const pages = [await load('here'), await load('there')]
  for (const [at, page] of pages.entries()) {
    const { characters, fusionWorkspace } = page.workspaces.p1!
    fusionWorkspace!.episodes[at * 11]!.appliedAt = `${at}`
    characters[0]!.tags = [{ label: `${at}` }]
    await save(page, ['here', 'there'][at])
  }
  const { characters, fusionWorkspace } = (await stored()).workspaces.p1!
  expect(fusionWorkspace?.episodes.map(({ appliedAt }) => appliedAt).join()).toBe('0,,,,,,,,,,,1')
  expect(characters[0]?.tags).toEqual([{ label: '0' }, { label: '1' }])
})

it('counts a patch as taken in only once the page lists its project', async () => {
  const { load, save, store, channels } = await openLibrary()
  const db = await store.ensureWorkspaceDb()
  const works = () => db.prepare('SELECT id FROM reference_works').pluck().all()
  const page = await load()
  const records = {
    project: { id: 'p2', title: '新书' },
    chapter: { id: 'c2', title: '第一章' },
    reference_work: { id: 'w1', title: '旧书' },
  }
  await store.writeRecords((db) => {
    db.exec("INSERT INTO projects (id, title) VALUES ('p2', '新书')")
    db.exec("INSERT INTO reference_works (id, title) VALUES ('w1', '旧书')")
    const changes = Object.entries(records).map(
      ([entityType, payload]) => ({ op: 'upsert', entityType, entityId: payload.id, payload, updatedAt: '' }) as const,
    )
    return { patches: [{ projectId: 'p2', changes, writtenBodies: { c2: 3000 } }] }
  })
  page.__patchSerial = channels.events('onWorkspacePatch')[0]?.serial

  page.workspaces.p1!.characters[0]!.role = '反派'
  await channels.invoke('publishWorkspaceSync', page)
  expect(channels.events('onWorkspaceSync')).toMatchObject([{ projects: [{ id: 'p1' }, { id: 'p2' }] }])
  await save(page)
  expect(works()).toEqual(['w1'])

  const { payload } = accepted(await channels.invoke('loadWorkspace', { partial: true, projectId: 'p2', opens: true }))
  expect(payload.projects).toHaveLength(1)
  const projects = [...page.projects, ...payload.projects]
  await save({ ...page, projects, workspaces: { ...page.workspaces, ...payload.workspaces } })
  expect(works()).toEqual([])
})

it('keeps a text as a version that the author overwrites without having seen it', async () => {
  const { load, save, store, channels } = await openLibrary()
  const db = await store.ensureWorkspaceDb()
  const versions = () => db.prepare('SELECT content FROM chapter_versions ORDER BY rowid').pluck().all()
  const write = (content: string) => db.prepare('UPDATE chapters SET content = ?').run(content)
  const send = (content: string, replaces: string) =>
    channels.invoke('mutateWorkspaceBatch', {
      mutations: [{ ...aMutation('c1', { content }), replaces: textFingerprint(replaces) }],
    })
  await send('<p>甲乙</p>', '<p>甲</p>')
  expect(versions()).toEqual([])
  write('<p>队友</p>')
  await send('<p>甲乙丙</p>', '<p>甲乙</p>')
  expect(versions()).toEqual(['<p>队友</p>'])
  const told = channels.events('onWorkspacePatch').flatMap(({ changes }) => changes)
  expect(told).toContainEqual(expect.objectContaining({ payload: expect.objectContaining({ content: '<p>队友</p>' }) }))

  await load()
  await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  write('<p>又一位</p>')
  // It loads anew, but goes on showing what it has read.
  const page = await load()
  editChapter(page, 'c1', { content: '<p>丁</p>' })
  await save(page)
  expect(versions()).toEqual(['<p>队友</p>', '<p>又一位</p>'])

  // It reads a text, and does not show it, since its author was typing on.
  write('<p>第三位</p>')
  await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  editChapter(page, 'c1', { content: '<p>丁戊</p>' })
  await save({ ...page, __replacedBodies: { [chapterKey('p1', 'c1')]: textFingerprint('<p>丁</p>') } })
  expect(versions()).toEqual(['<p>队友</p>', '<p>又一位</p>', '<p>第三位</p>'])

  db.exec("UPDATE chapters SET humanized_content = '队友改的'")
  const humanize = (humanizedContent: string, replaces: string) =>
    channels.invoke('mutateWorkspaceBatch', {
      mutations: [{ ...aMutation('c1', { humanizedContent }), replacesHumanized: textFingerprint(replaces) }],
    })
  await humanize('我改的', '')
  await humanize('我又改的', '我改的')
  expect(versions().slice(3)).toEqual(['<p>队友改的</p>'])
})

it('joins what two have written in different paragraphs', async () => {
  const { load, store, channels } = await openLibrary()
  const db = await store.ensureWorkspaceDb()
  const stored = () => db.prepare("SELECT content FROM chapters WHERE id = 'c1'").pluck().get()
  const begun = '<p>雪落。</p><p>船来。</p><p>灯灭。</p>'
  db.prepare('UPDATE chapters SET content = ?').run(begun)
  await load()
  await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  const send = (content: string, replaces: string) =>
    channels.invoke('mutateWorkspaceBatch', {
      mutations: [{ ...aMutation('c1', { content }), replaces: textFingerprint(replaces) }],
    })
  db.prepare('UPDATE chapters SET content = ?').run('<p>船来。</p><p>灯灭。</p>')
  const typed = `${begun}<p>雪落。</p>`
  expect(await send(typed, begun)).toMatchObject({ receipt: { joinedChapterIds: ['c1'] } })
  expect(stored()).toBe('<p>船来。</p><p>灯灭。</p><p>雪落。</p>')
  // It has not read that yet, and its author types on.
  await send(`${typed}<p>天亮。</p>`, typed)
  expect(stored()).toBe('<p>船来。</p><p>灯灭。</p><p>雪落。</p><p>天亮。</p>')
  // Now it has, but shows it to nobody who types.
  for (const name of ['甲', '乙']) {
    db.prepare('UPDATE chapters SET content = ? || content').run(`<p>${name}。</p>`)
    await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  }
  await send(`${typed}<p>天亮了。</p>`, `${typed}<p>天亮。</p>`)
  expect(stored()).toBe('<p>乙。</p><p>甲。</p><p>船来。</p><p>灯灭。</p><p>雪落。</p><p>天亮了。</p>')
  expect(channels.events('onWorkspacePatch').filter(({ notice }) => notice)).toEqual([])
  expect(db.prepare('SELECT title FROM chapter_versions').all()).toEqual([])
})

it('takes no text for unseen that the page has written itself, though it has not heard that this was saved', async () => {
  const { load, save, store, channels } = await openLibrary()
  const db = await store.ensureWorkspaceDb()
  const versions = () => db.prepare('SELECT content FROM chapter_versions ORDER BY rowid').pluck().all()
  const page = await load()
  await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  const replaces = textFingerprint('<p>甲</p>')
  const withRemark = () => ({ ...page, __replacedBodies: { [chapterKey('p1', 'c1')]: replaces } })
  const send = (content: string) =>
    channels.invoke('mutateWorkspaceBatch', { mutations: [{ ...aMutation('c1', { content }), replaces }] })

  const sending = send('<p>甲乙</p>')
  editChapter(page, 'c1', { content: '<p>甲乙丙</p>' })
  await channels.invoke('publishWorkspaceSync', withRemark())
  await sending
  await load('later')
  await send('<p>甲乙丙丁</p>')
  editChapter(page, 'c1', { content: '<p>甲乙丙丁戊</p>' })
  await save(withRemark())
  await send('<p>己</p>')
  await store.announceReplacedWorkspace()
  editChapter(page, 'c1', { content: '<p>己庚</p>' })
  await channels.invoke('publishWorkspaceSync', withRemark())
  await load('later')
  expect(versions()).toEqual([])

  db.prepare('UPDATE chapters SET content = ?').run('<p>队友</p>')
  await send('<p>辛</p>')
  expect(versions()).toEqual(['<p>队友</p>'])

  // A draft that is brought back does not go on from the page's last text.
  await channels.invoke('mutateWorkspaceBatch', {
    mutations: [{ ...aMutation('c1', { content: '<p>旧稿</p>' }), replaces: 'unknown' }],
  })
  expect(versions()).toEqual(['<p>队友</p>', '<p>辛</p>'])
})

it('a text that a window has heard from another is not written back over what that has made of it since', async () => {
  const { load, store, channels } = await openLibrary()
  const db = await store.ensureWorkspaceDb()
  const idle = await load('idle')
  await load('busy')
  const write = (content: string) =>
    channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { content })] }, 'busy')
  const show = async (content: string) => {
    editChapter(idle, 'c1', { content })
    await channels.invoke('publishWorkspaceSync', idle, 'idle')
  }
  await write('<p>甲乙</p>')
  await show('<p>甲乙</p>')
  await write('<p>甲乙丙</p>')
  await store.flushWorkspace()
  await show('<p>甲乙丙丁</p>')
  await write('<p>甲乙丙丁</p>')
  await write('<p>甲乙丙丁戊</p>')
  await store.flushWorkspace()
  expect(db.prepare('SELECT content FROM chapters').pluck().get()).toBe('<p>甲乙丙丁戊</p>')
})

it('a window brings no record back that another has shown it, or deleted while it added to the list', async () => {
  const { load, save, store, channels, stored } = await openLibrary()
  const volume = (await load('idle')).workspaces.p1!.outlineVolumes[0]!
  const inVolume = { volumeId: volume.id }
  const page = await load('busy')
  const before = structuredClone(page)
  const { characters, chapters, outlineItems, outlineVolumes } = page.workspaces.p1!
  characters[0]!.name = '林夜'
  characters.push(aCharacter({ id: 'new' }))
  chapters.push(aChapter({ id: 'c2', ...inVolume }))
  outlineItems.push(anOutlineItem({ id: 'i1', ...inVolume }))
  outlineVolumes.push(aVolume({ id: 'v2' }))
  page.knowledgeDocuments.push(aKnowledgeDocument())

  const idle = structuredClone(page)
  idle.workspaces.p1!.chapters.unshift(aChapter({ id: 'own', ...inVolume }))
  await channels.invoke('publishWorkspaceSync', idle, 'idle')
  await save(page, 'busy')
  before.workspaces.p1!.chapters = []
  await save(before, 'busy')
  await store.flushWorkspace()
  const { workspaces, knowledgeDocuments } = await stored()
  expect(workspaces.p1).toMatchObject({
    characters: [{ id: 'hero', name: '林晚' }],
    chapters: [{ id: 'own' }],
    outlineItems: [],
    outlineVolumes: [{ id: volume.id }],
  })
  expect(knowledgeDocuments).toEqual([])
})

/*
 * Runs the draft store against a simulated database and against memory, then follows drafts across
 * pages, tabs and the deletion of a project. Two stores opened on one database name stand for two
 * tabs or for two pages in succession. The last test goes through the platform adapter with
 * prepared answers in place of the network.
 */
import { sha256Hex } from '@shared/text/sha256'
import 'fake-indexeddb/auto'
import { waitFor } from '@tests/waits'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { createWebPlatformAdapter } from '../adapter'
import { ChapterDraftStore, EmptyChapterDraftError } from './chapter-draft-store'
import { createPartingDrafts } from './parting-drafts'
import { replacedDraftsOf } from './replaced-drafts'

const scope = { tenantKey: 'team:a', projectId: 'p', chapterId: 'c', userId: 'u' }
const base = (publishedContent: string, publishedRevision: number) => ({ publishedContent, publishedRevision })
/**
 * The content here is the published text a draft starts from. What was typed is added by each test
 * after the spread.
 */
const startedFrom = (content: string, basePublishedRevision: number) => ({
  ...scope,
  basePublishedRevision,
  basePublishedContent: content,
})

/**
 * A new name for each store keeps the drafts of one test out of the next.
 */
let databases = 0
const openStore = (databaseName = `drafts-${++databases}`) => new ChapterDraftStore({ databaseName })

// The memory runs take indexedDB away, and later tests need it back.
afterEach(() => vi.unstubAllGlobals())

describe.each(['a database', 'memory'])('in %s', (place) => {
  function open() {
    // Must come before the store is made, since its constructor already opens the database.
    if (place === 'memory') vi.stubGlobal('indexedDB', undefined)
    return openStore()
  }

  // What was typed on "旧" at revision 2, against what is published now.
  test.each([
    ['typed text on its own base', '新', base('旧', 2), 'unpublished-local-edits', '新'],
    ['typed text on another text of that revision', '新', base('别', 2), 'diverged', '新'],
    ['typed text after a newer publication', '新', base('别', 3), 'diverged', '新'],
    ['text that has been published', '新', base('新', 3), 'clean-fast-forward', undefined],
    ['text that was never changed', '旧', base('别', 3), 'clean-fast-forward', undefined],
    ['equal text of an older revision', '新', base('新', 1), 'diverged', '新'],
  ])('%s', async (_, content, published, status, kept) => {
    const store = open()
    await store.updateDraft({ ...startedFrom('旧', 2), content })
    // With discardCleanDraft a clean draft is deleted rather than moved forward, so in those rows
    // kept is undefined and the published text is shown.
    const result = await store.reconcileWithPublished(scope, published, { discardCleanDraft: true })
    expect(result).toMatchObject({ status, effectiveContent: kept ?? published.publishedContent })
    expect((await store.getDraft(scope))?.content).toBe(kept)
  })

  test('an edit goes on from the text that it was started from, and never becomes blank', async () => {
    const store = open()
    await store.updateDraft({ ...startedFrom('旧', 2), content: '一' })
    // Names another base on purpose: the stored draft must keep revision 2 and the hash of 旧.
    await store.updateDraft({ ...startedFrom('别', 5), content: '二' })
    await expect(store.updateDraft({ ...startedFrom('别', 5), content: ' \n' })).rejects.toThrow(EmptyChapterDraftError)
    const edited = { content: '二', basePublishedRevision: 2, basePublishedHash: sha256Hex('旧') }
    expect(await store.getDraft(scope)).toMatchObject(edited)
    // Only the base moves, to revision 3 and the hash of 一; the typed 二 stays.
    expect(await store.rebaseDraftToPublishedRevision(scope, base('一', 3))).toMatchObject({
      content: '二',
      basePublishedRevision: 3,
      basePublishedHash: sha256Hex('一'),
    })
  })

  test('each user, team and project has drafts of its own', async () => {
    const store = open()
    // Each entry differs from the scope in one field, so a mix-up shows which field was ignored.
    const others = [{ userId: 'v' }, { tenantKey: 'team:b' }, { projectId: 'q' }, { chapterId: 'd' }]
    for (const other of [{}, ...others]) await store.saveDraft({ ...startedFrom('', 0), ...other, content: '一' })
    const listed = await store.listProjectDrafts(scope)
    // Sorted because the store promises no order. The drafts of user v, team:b and project q must
    // be absent.
    expect(listed.map(({ chapterId }) => chapterId).sort()).toEqual(['c', 'd'])
    await store.discardProjectDrafts({ tenantKey: 'team:a', projectId: 'p' })
    const left = await Promise.all(others.map((other) => store.getDraft({ ...scope, ...other })))
    // Without a userId the drafts of user v and chapter d go as well; those of team:b and project
    // q stay.
    expect(left.map((draft) => draft !== undefined)).toEqual([false, true, true, false])
  })
})

test('a text that is still being written when its page ends is there on the next one', async () => {
  const slow = openStore()
  // The write never finishes, so the text can reach the next page only by what is kept at
  // pagehide.
  vi.spyOn(slow, 'updateDraft').mockReturnValue(new Promise(() => {}))
  const updateDraft = createPartingDrafts(slow)
  void updateDraft({ ...startedFrom('旧', 2), content: '新' })
  // Replaces the first text while that is still unwritten; only this one may turn up later.
  void updateDraft({ ...startedFrom('旧', 2), content: '新的一句' })
  dispatchEvent(new Event('pagehide'))

  const store = openStore()
  // Called for its effect: it hands the text left behind to the new store, base included, in time
  // for the read below.
  createPartingDrafts(store)
  const kept = { content: '新的一句', basePublishedRevision: 2, basePublishedHash: sha256Hex('旧') }
  expect(await store.getDraft(scope)).toMatchObject(kept)
  // The copy left behind must go too, though perhaps only after the read, hence the wait.
  await waitFor(() => expect(localStorage).toHaveLength(0))
})

test('what one tab has typed outlives the draft of another, until it is published or written on', async () => {
  const [one, other] = [openStore('tabs'), openStore('tabs')]
  const type = (store: ChapterDraftStore, content: string) => store.updateDraft({ ...startedFrom('旧', 2), content })
  const replaced = () => replacedDraftsOf(scope, 'p').map(({ content }) => content)
  await type(one, '甲')
  await type(one, '甲甲')
  // A tab that writes on from its own text puts nothing aside.
  expect(replaced()).toEqual([])
  await type(other, '乙')
  expect(replaced()).toEqual(['甲甲'])
  await type(one, '甲甲甲')
  // The first tab followed 甲甲, which has gone into 甲甲甲, so that copy is dropped, and the 乙 it
  // overwrites takes its place.
  expect(replaced()).toEqual(['乙'])
  // The stored draft is 甲甲甲 and stays in conflict; what goes is the copy of 乙, as its text is now
  // published.
  await other.reconcileWithPublished(scope, base('乙', 3), { discardCleanDraft: true })
  expect(replaced()).toEqual([])

  // Puts 甲甲甲 aside, so that there is a copy for the discard below to remove.
  await type(other, '丙')
  await other.discardProjectDrafts(scope)
  expect(replaced()).toEqual([])
})

test('drafts outlive their page, and a closed store takes no more', async () => {
  const store = openStore('shared')
  await store.saveDraft({ ...startedFrom('', 0), content: '一' })
  await store.close()
  await expect(store.getDraft(scope)).rejects.toThrow('Chapter draft store is closed.')
  expect(await openStore('shared').getDraft(scope)).toMatchObject({ content: '一' })
})

test('the drafts of a work go with it, once the backend has deleted it', async () => {
  // Taken in order by the POST requests: the first deletion is refused, the second succeeds. Other
  // requests get the session.
  const answers = [{ success: false, error: '该项目正在同步，请稍后重试删除' }, { success: true }]
  const { getDuskmereSession, deleteLocalProject } = createWebPlatformAdapter({
    fetchImpl: async (_, { method }) =>
      Response.json(
        method === 'POST' ? answers.shift() : { success: true, result: { session: { user: { id: 'u' } } } },
      ),
  })
  // The adapter must know its user first, for the drafts it deletes are found by tenant and user.
  await getDuskmereSession?.()
  const own = { ...scope, tenantKey: 'personal:u' }
  // Opened under the default name, which the adapter's own store uses too.
  const store = new ChapterDraftStore()
  for (const projectId of ['p', 'q']) await store.saveDraft({ ...startedFrom('', 0), ...own, projectId, content: '一' })
  const hasDraft = async (projectId: string) => (await store.getDraft({ ...own, projectId })) !== undefined

  // The array is evaluated from left to right, so the draft is looked up after the deletion has
  // been answered.
  expect([(await deleteLocalProject?.({ projectId: 'p' }))?.success, await hasDraft('p')]).toEqual([false, true])
  expect([(await deleteLocalProject?.({ projectId: 'p' }))?.success, await hasDraft('p')]).toEqual([true, false])
  expect(await hasDraft('q')).toBe(true)
})

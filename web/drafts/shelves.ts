/*
 * Keeps chapter drafts behind one interface with two backings, a map in memory and an IndexedDB
 * table opened through Dexie. Both identify a draft by the four parts of its key, so a put for the
 * same tenant, project, chapter and user replaces the earlier draft. Calls on a whole project
 * narrow by tenant and project first and then ask the caller's predicate. Opening the database can
 * end in undefined, and the caller then has to do without that shelf.
 */
import { Dexie, type Table } from 'dexie'
import { type ChapterDraftRecord, type DraftScope, draftKey } from './records'

type Matches = (draft: ChapterDraftRecord) => boolean

/** Where drafts lie. Each call is one step, between whose reads and writes nothing comes. */
export interface DraftShelf {
  get(scope: DraftScope): Promise<ChapterDraftRecord | undefined>
  put(draft: ChapterDraftRecord): Promise<void>
  ofProject(tenantKey: string, projectId: string, matches: Matches): Promise<ChapterDraftRecord[]>
  deleteOfProject(tenantKey: string, projectId: string, matches: Matches): Promise<void>
  close(): void
}

/** Drafts that end with the page. */
export function createMemoryShelf(): DraftShelf {
  const drafts = new Map<string, ChapterDraftRecord>()
  const keyOf = (scope: DraftScope) => JSON.stringify(draftKey(scope))
  const find = (tenantKey: string, projectId: string, matches: Matches) =>
    [...drafts.values()].filter(
      (draft) => draft.tenantKey === tenantKey && draft.projectId === projectId && matches(draft),
    )
  return {
    get: async (scope) => drafts.get(keyOf(scope)),
    put: async (draft) => void drafts.set(keyOf(draft), draft),
    ofProject: async (...query) => find(...query),
    // Finding and deleting run with no await between them, so no other call can put a draft in
    // halfway.
    async deleteOfProject(...query) {
      for (const draft of find(...query)) drafts.delete(keyOf(draft))
    },
    close: () => drafts.clear(),
  }
}

const KEY = '[tenantKey+projectId+chapterId+userId]'

/** Nothing when the browser keeps no databases, or will not open this one. */
export async function openDatabaseShelf(databaseName: string): Promise<DraftShelf | undefined> {
  if (typeof indexedDB === 'undefined') return undefined
  const database = new Dexie(databaseName)
  database.version(1).stores({ chapterDrafts: KEY })
  const drafts: Table<ChapterDraftRecord, ReturnType<typeof draftKey>> = database.table('chapterDrafts')

  // A blocked open stays pending until the other connection closes. Racing it against this event
  // keeps the caller from waiting for that.
  const blocked = new Promise<false>((resolve) => database.on('blocked', () => resolve(false)))
  const opened = database.open().then(
    () => true,
    () => false,
  )
  if (!(await Promise.race([opened, blocked]))) {
    // Another tab holds an older version open. What opens after all is no longer wanted.
    void opened.then(() => database.close())
    return undefined
  }

  // An array key sorts before any longer one that begins with it, and maxKey after every string,
  // so the range from [t, p] to [t, p, maxKey] holds the drafts of project p of tenant t and no
  // others.
  const find = (tenantKey: string, projectId: string, matches: Matches) =>
    drafts.where(KEY).between([tenantKey, projectId], [tenantKey, projectId, Dexie.maxKey]).filter(matches)
  return {
    get: async (scope) => drafts.get(draftKey(scope)),
    put: async (draft) => void (await drafts.put(draft)),
    ofProject: async (...query) => find(...query).toArray(),
    deleteOfProject: async (...query) => void (await find(...query).delete()),
    close: () => database.close(),
  }
}

import { applyChange } from '@shared/changes/apply-change'
import { narrowedChange } from '@shared/changes/narrowed-change'
import { overwrittenTexts } from '@shared/changes/overwritten-texts'
import type { Change, ContestedField } from '@shared/changes/types'
import { chapterKey } from '@shared/chapters/chapter-key'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import { withMutations } from '@shared/mutations/apply'
import type { WorkspaceMutation } from '@shared/mutations/types'
import { areCounted } from '@shared/outline/next-number'
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import { asRecord } from '@shared/values'
import { booksOf, withBooks } from '@shared/workspace/books'
import { type PagePatch, withPagePatch } from '@shared/workspace/patch'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { OverwrittenText, Works, WorkspacePayload } from '@shared/workspace/types'
import type { PersistenceDeps } from './types'

/** What of a payload a patch can change. */
function patchedPart(payload: WorkspacePayload, patch: PagePatch) {
  const { projects, workspaces, knowledgeDocuments, referenceWorks, coverWorkbenchHistory, theme, appSettings } =
    payload
  const workspace = workspaces[patch.projectId]
  const has = (type: string) => patch.changes.some(({ entityType }) => entityType === type)
  return {
    projects: projects.filter(({ id }) => id === patch.projectId),
    workspaces: workspace ? { [patch.projectId]: workspace } : {},
    ...(has('knowledge_document') && { knowledgeDocuments }),
    ...(has('reference_work') && { referenceWorks }),
    ...(has('cover_workbench_item') && { coverWorkbenchHistory }),
    ...(has('app_settings') && { theme, appSettings }),
  }
}

function withPart(
  payload: WorkspacePayload,
  part: ReturnType<typeof patchedPart>,
  { projectId }: PagePatch,
): WorkspacePayload {
  const [project] = part.projects
  return {
    ...payload,
    ...part,
    projects: payload.projects.map((held) => (held.id === projectId && project ? project : held)),
    workspaces: { ...payload.workspaces, ...part.workspaces },
  }
}

/** What the page has sent, in its order. */
interface Sent {
  snapshot: WorkspacePayload
  number: number
}

export type UnsavedChanges = ReturnType<typeof createUnsavedChanges>

function chaptersByKey({ workspaces }: Works): Map<string, ChapterRecord> {
  const entries = Object.entries(workspaces).flatMap(([projectId, { chapters = [] }]) =>
    chapters.map((chapter) => [chapterKey(projectId, chapter.id), chapter] as const),
  )
  return new Map(entries)
}

/** What a page has sent comes back within moments, if at all. */
const MOST_SENT = 20

/** The store makes a copy of such a text when a patch brings it. */
const isKeptAsCopy = ({ path: [, , list, , field] }: ContestedField) =>
  list === 'chapterParallelDocuments' && field === 'content'

const isCounted = ({ workspaces }: Works, projectId: string) =>
  areCounted(chaptersOfBook(workspaces[projectId]?.chapters ?? []))

type IsBeingWritten = (projectId: string, chapterId: string) => boolean

/** Gives every chapter the body that it has in `own`, but none to one that is `blank`. */
function levelBodies(own: Works) {
  const held = chaptersByKey(own)
  return (workspaces: Works['workspaces'], isBlank: IsBeingWritten = () => false): Works['workspaces'] => {
    function withHeldBody(projectId: string, chapter: ChapterRecord): ChapterRecord {
      const content = (!isBlank(projectId, chapter.id) && held.get(chapterKey(projectId, chapter.id))?.content) || ''
      return chapter.content === content ? chapter : { ...chapter, content }
    }
    return Object.fromEntries(
      Object.entries(workspaces).map(([id, workspace]) => [
        id,
        { ...workspace, chapters: workspace.chapters?.map((chapter) => withHeldBody(id, chapter)) },
      ]),
    )
  }
}

/**
 * `now` with the changes that lead from `base` to `own`; where both changed a field, `own` stands. Not asked about are
 * deleted projects, which go with all that is in them, and bodies, which come and go in memory without being changed.
 * Only a chapter that is being written counts as changed, and so stays when another has deleted it.
 */
function mergeOwnChanges<Part extends Works>(
  base: Part,
  own: Part,
  now: Part,
  isBeingWritten?: IsBeingWritten,
): { value: Part; contested: ContestedField[] } {
  const stays = (id: string) => [own, now].every(({ projects }) => projects.some((project) => project.id === id))
  const deleted = new Set(base.projects.map(({ id }) => id).filter((id) => !stays(id)))

  const level = levelBodies(own)
  const comparable = (side: Part, isBlank?: IsBeingWritten): Part => ({
    ...side,
    projects: side.projects.filter(({ id }) => !deleted.has(id)),
    workspaces: Object.fromEntries(Object.entries(level(side.workspaces, isBlank)).filter(([id]) => !deleted.has(id))),
  })
  const change = { base: comparable(base, isBeingWritten), own: comparable(own) }
  return applyChange<Part, keyof Part>(comparable(now), change, { late: 'stands' })
}

const withOwnChanges = <Part extends Works>(base: Part, own: Part, now: Part): Part =>
  mergeOwnChanges(base, own, now).value

/**
 * Remembers what the host has heard from this page. A snapshot from the host is always a moment older than the page,
 * and taken as it is, it would drop the newest records and bring deleted ones back.
 */
export function createUnsavedChanges(
  deps: Pick<PersistenceDeps, 'serializeWorkspaceState' | 'heldRecords' | 'bodies'>,
  isBeingWritten: IsBeingWritten,
) {
  /** What was last received or saved. */
  let agreed: WorkspacePayload | undefined
  /** The publications since then that a snapshot may hold. A change back to the agreed value shows only against them. */
  let published: Sent[] = []
  /** The newest one that was sent to be saved. */
  let saving: Sent | undefined
  let lastSent = 0
  let received = 0
  /** The host keeps them with the save that writes over them. */
  let overwritten: OverwrittenText[] = []
  /** The page's records whenever it has sent some. Another window may save them after newer ones, and is not their author. */
  let sentRecords: Works[] = []
  /** The projects whose episodes the author had numbered in order before he heard of others. */
  let crossedNumbers: string[] = []
  const noteSending = () => void (sentRecords = [...sentRecords, deps.heldRecords()].slice(-MOST_SENT))
  /** What arrives meanwhile goes into these too, or it would pass for the author's work once the host has answered. */
  const unanswered = () => (saving ? [...published, saving] : published)

  /** `arrived` with what the page has changed since each of the bases. */
  function withChangesOfPage<Part extends Works>(
    arrived: Part,
    own: Part,
    bases: readonly Part[],
    isKept: (field: ContestedField) => boolean = () => false,
  ): Part {
    let merged = arrived
    const contested: ContestedField[] = []
    for (const base of bases) {
      const merge = mergeOwnChanges(base, own, merged, isBeingWritten)
      merged = merge.value
      contested.push(...merge.contested)
    }
    const lost = contested.filter((field) => !isKept(field))
    overwritten = [...overwritten, ...overwrittenTexts(lost, merged, [...bases, ...sentRecords])]
    return merged
  }

  /** The bodies that the page holds unsaved, and all others as they arrived. */
  function withBodies(
    merged: WorkspacePayload,
    base: WorkspacePayload,
    own: WorkspacePayload,
    remote: WorkspacePayload,
  ) {
    const [before, held, arrived] = [chaptersByKey(base), chaptersByKey(own), chaptersByKey(remote)]
    const cold = new Set(remote.__coldChapterIds)
    const coldHere = new Set(own.__coldChapterIds)

    function withBody(projectId: string, chapter: ChapterRecord): ChapterRecord {
      const key = chapterKey(projectId, chapter.id)
      const [mine, theirs] = [held.get(key), arrived.get(key)]
      const isOwn = mine && (!theirs || deps.bodies.isUnsaved(projectId, mine, before.get(key)?.content))
      if (!isOwn) return { ...chapter, content: theirs?.content ?? '' }
      if (coldHere.has(key)) cold.add(key)
      else cold.delete(key)
      return { ...chapter, content: mine.content }
    }

    const workspaces = Object.entries(merged.workspaces).map(([projectId, workspace]) => [
      projectId,
      { ...workspace, chapters: workspace.chapters?.map((chapter) => withBody(projectId, chapter)) },
    ])
    return { ...merged, workspaces: Object.fromEntries(workspaces), __coldChapterIds: [...cold] }
  }

  function layOver(remote: WorkspacePayload, agreedOn: WorkspacePayload): WorkspacePayload {
    const spokenOf = (payload: WorkspacePayload) => withBooks(payload, (id) => id in remote.workspaces)
    const own = spokenOf(deps.serializeWorkspaceState())
    const base = spokenOf(agreedOn)
    const bases = [...published.map(({ snapshot }) => spokenOf(snapshot)), base]
    const merged = withChangesOfPage(remote, own, bases)
    const { __cloudSyncGeneration, __chapterWordCounts } = remote
    return { ...withBodies(merged, base, own, remote), __cloudSyncGeneration, __chapterWordCounts }
  }

  /** What was sent, as if it had been made of what has arrived since. */
  function withRemote(sent: WorkspacePayload, before: WorkspacePayload, remote: WorkspacePayload): WorkspacePayload {
    const isSpokenOf = (projectId: string) => projectId in remote.workspaces
    const after = normalizeWorkspacePayload(remote)
    const merged = withOwnChanges(withBooks(before, isSpokenOf), withBooks(sent, isSpokenOf), after)
    const staying = booksOf(sent.workspaces, (id) => !isSpokenOf(id) && merged.projects.some((one) => one.id === id))
    return { ...merged, workspaces: { ...staying, ...merged.workspaces } }
  }

  return {
    /** What the host does not have yet. Bodies have a way of their own. */
    change(): Change<Works> | undefined {
      if (!agreed) return undefined
      const { projects, workspaces } = deps.serializeWorkspaceState()
      const base = normalizeWorkspacePayload(agreed)
      const level = levelBodies({ projects, workspaces: {} })
      return narrowedChange<Works>({
        base: { projects: base.projects, workspaces: level(base.workspaces) },
        own: { projects, workspaces: level(workspaces) },
      })
    },
    /** The chapter as the host is known to have it. */
    agreedChapter: (projectId: string, chapterId: string): ChapterRecord | undefined =>
      agreed?.workspaces?.[projectId]?.chapters?.find(({ id }) => id === chapterId),
    /** The project's records, likewise. */
    agreedWorkspace: (projectId: string) => agreed?.workspaces?.[projectId],
    overwritten: () => overwritten,
    /** Until the host has counted them. */
    crossedNumbers: () => (crossedNumbers = crossedNumbers.filter((id) => !isCounted(deps.heldRecords(), id))),
    /** How many snapshots have arrived. */
    received: () => received,
    /** Answers the snapshot with what the page has changed and not saved. Of books that the page lacks it takes nothing. */
    receive(remote: WorkspacePayload): WorkspacePayload {
      received += 1
      if (!agreed) return (agreed = remote)
      const own = deps.heldRecords().workspaces
      const taken = withBooks(remote, (id) => id in own)
      // Normalized, so that the defaults which the page filled in do not pass for the author's work.
      const before = normalizeWorkspacePayload(agreed)
      const result = layOver(taken, before)
      for (const sent of unanswered()) sent.snapshot = withRemote(sent.snapshot, before, taken)
      const listed = new Set(remote.projects.map(({ id }) => id))
      const staying = booksOf(agreed.workspaces, (id) => listed.has(id))
      agreed = { ...taken, workspaces: { ...staying, ...taken.workspaces } }
      return result
    },
    /** The page takes one more book over. */
    receiveProject(given: WorkspacePayload, projectId: string): void {
      const withProject = (known: WorkspacePayload): WorkspacePayload => ({
        ...known,
        projects: known.projects.some(({ id }) => id === projectId)
          ? known.projects
          : [...known.projects, ...given.projects.filter(({ id }) => id === projectId)],
        workspaces: { ...known.workspaces, [projectId]: given.workspaces[projectId]! },
      })
      agreed &&= withProject(agreed)
      for (const sent of unanswered()) sent.snapshot = withProject(sent.snapshot)
    },
    /** The documents whose new text gives way to what the page has written into them and not saved. */
    overtakenDocuments({ projectId, changes }: PagePatch): ChapterParallelDocument[] {
      const contentIn = (known: Works | undefined, documentId: string) => {
        const document = known?.workspaces[projectId]?.chapterParallelDocuments?.find(({ id }) => id === documentId)
        return document && normalizeChapterParallelDocument(document).content
      }
      const own = deps.heldRecords()
      const heard = [agreed, ...unanswered().map(({ snapshot }) => snapshot)]
      return changes
        .filter(({ op, entityType }) => op === 'upsert' && entityType === 'chapter_parallel_document')
        .map(({ payload }) => normalizeChapterParallelDocument(asRecord(payload)))
        .filter(({ id, content }) => {
          const [mine, before] = [contentIn(own, id), contentIn(agreed, id)]
          const isWritten = mine !== undefined && before !== undefined && mine !== before
          return isWritten && mine !== content && heard.every((known) => contentIn(known, id) !== content)
        })
    },
    /** Answers the patched project with what the page has changed and not saved. */
    receivePatch(patch: PagePatch): WorkspacePayload {
      const own = deps.heldRecords()
      if (!agreed) return withPagePatch(own, patch)
      // The other projects are the same, and going through them would take long.
      const part = (payload: WorkspacePayload) => patchedPart(payload, patch)
      const patched = (known: WorkspacePayload) => part(withPagePatch(known, patch))
      // It may overtake the answer to the save from which it goes on.
      const written = unanswered().find(({ snapshot }) => patch.receipts?.includes(snapshot.__receipt ?? ''))
      const before = normalizeWorkspacePayload(part(written?.snapshot ?? agreed))
      const after = patched(before)
      agreed = withPart(agreed, written ? patched(normalizeWorkspacePayload(part(agreed))) : after, patch)
      const later = published.filter(({ number }) => !written || number > written.number)
      const bases = [...later.map(({ snapshot }) => part(snapshot)), before]
      const merged = withChangesOfPage(after, part(own), bases, isKeptAsCopy)
      for (const sent of unanswered()) {
        sent.snapshot = withPart(sent.snapshot, withOwnChanges(before, part(sent.snapshot), after), patch)
      }
      const { projectId } = patch
      const others = crossedNumbers.filter((id) => id !== projectId)
      // They may come in parts, and what the author numbers after the last one is his own.
      if (isCounted(merged, projectId)) crossedNumbers = others
      else if (isCounted(own, projectId)) crossedNumbers = [...others, projectId]
      return withPart(own, merged, patch)
    },
    /** Answers the function to call when the save has succeeded. */
    saving(snapshot: WorkspacePayload): () => void {
      noteSending()
      const sent = { snapshot, number: ++lastSent }
      const carried = new Set(overwritten)
      saving = sent
      return () => {
        overwritten = overwritten.filter((text) => !carried.has(text))
        agreed = sent.snapshot
        published = published.filter(({ number }) => number > sent.number)
        // From now on only what is agreed follows the chapter changes.
        if (saving === sent) saving = undefined
      }
    },
    /** Answers the function to call when the host has taken the publication. */
    publishing(snapshot: WorkspacePayload): () => void {
      noteSending()
      const number = ++lastSent
      published.push({ snapshot, number })
      return () => (published = published.filter((sent) => sent.number >= number))
    },
    noteSending,
    acknowledged(mutation: WorkspaceMutation): void {
      const revised = (known: WorkspacePayload) => ({
        ...known,
        workspaces: withMutations(known.workspaces, [mutation]),
      })
      agreed &&= revised(agreed)
      for (const entry of published) entry.snapshot = revised(entry.snapshot)
    },
    reset(): void {
      agreed = saving = undefined
      published = []
      overwritten = []
      sentRecords = []
      crossedNumbers = []
    },
  }
}

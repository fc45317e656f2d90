import { platformApi } from '@renderer/platform/api'
import type { StoredChapter } from '@shared/channels/workspace'
import { chapterKey, splitChapterKey } from '@shared/chapters/chapter-key'
import { normalizeChapterDraft } from '@shared/chapters/normalize'
import type { ChapterRecord } from '@shared/chapters/types'
import { textFingerprint } from '@shared/text/fingerprint'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { WorkspacePayload } from '@shared/workspace/types'
import { watch } from 'vue'
import type { StoredBodies } from '../persistence/types'
import type { BodyLedger } from './body-ledger'
import type { SnapshotRevision } from './snapshot-revision'
import type { StoreState } from './state'
import type { Workspaces } from './workspaces'

const MAX_WARM_BODIES = 5

interface BodyCacheDeps {
  state: StoreState
  ledger: BodyLedger
  workspaces: Workspaces
  revision: SnapshotRevision
  hasPendingMutation(projectId: string, chapterId: string): boolean
  notify(text: string): void
  /** What is being typed counts as the author's from now on. */
  flushEditor(): void
}

/** Brings chapter bodies into memory when they are needed, and lets go of those that are safely stored. */
export function createBodyCache(deps: BodyCacheDeps) {
  const { state, ledger, workspaces, revision } = deps
  const loads = new Map<string, Promise<void>>()
  const awaited = new Set<{ key: string }>()

  const selectedKey = () => chapterKey(state.selectedProjectId.value, state.selectedChapterId.value)
  const keyInStudio = () => (state.currentView.value === 'chapter-studio' ? selectedKey() : '')

  function markCold(key: string): void {
    ledger.cold.add(key)
    ledger.recentlyUsed.delete(key)
    ledger.storedContents.delete(key)
    ledger.loadStates.delete(key)
  }

  /** Storage holds another text. The editor goes on showing this one until that is read; being cold, it is never saved. */
  function outdate(projectId: string, chapter: ChapterRecord): void {
    const key = chapterKey(projectId, chapter.id)
    ledger.invalidateReads(key)
    if (ledger.cold.has(key)) return
    if (key === selectedKey()) {
      ledger.cold.add(key)
      ledger.recentlyUsed.delete(key)
      return
    }
    markCold(key)
    revision.ignoring(() => workspaces.replaceChapter(projectId, { ...chapter, content: '' }))
  }

  function coolSurplus(): void {
    const cooled = new Map<string, Set<ChapterRecord>>()
    // The newest is spared: whoever asked for it has not read it yet.
    for (const key of [...ledger.recentlyUsed].slice(0, -1)) {
      if (ledger.recentlyUsed.size <= MAX_WARM_BODIES) break
      const { projectId, chapterId } = splitChapterKey(key)
      const chapter = workspaces.findChapter(projectId, chapterId)
      if (!chapter) ledger.forget(key)
      if (!chapter || key === selectedKey() || deps.hasPendingMutation(projectId, chapterId)) continue
      if (chapter.content !== ledger.storedContents.get(key)) continue
      if ([...awaited].some((reader) => reader.key === key)) continue
      markCold(key)
      cooled.set(projectId, (cooled.get(projectId) ?? new Set<ChapterRecord>()).add(chapter))
    }
    for (const [projectId, chapters] of cooled) {
      const blank = (chapter: ChapterRecord) => (chapters.has(chapter) ? { ...chapter, content: '' } : chapter)
      revision.ignoring(() =>
        workspaces.updateProjectWorkspace(projectId, (held) => ({ ...held, chapters: held.chapters.map(blank) })),
      )
    }
  }

  function touch(key: string): void {
    ledger.recentlyUsed.delete(key)
    ledger.recentlyUsed.add(key)
    ledger.loadStates.set(key, 'loaded')
    coolSurplus()
  }

  /** Puts a chapter whose `content` is its real body into memory. */
  function putWithBody(projectId: string, chapter: ChapterRecord): void {
    const key = chapterKey(projectId, chapter.id)
    ledger.cold.delete(key)
    workspaces.replaceChapter(projectId, chapter)
    workspaces.syncProjectWordCount(projectId)
    touch(key)
  }

  function markStored(key: string, content: string, count: number): void {
    ledger.storedCounts.set(key, count)
    ledger.withheld.delete(key)
    if (!ledger.cold.has(key)) ledger.storedContents.set(key, content)
  }

  /** Takes over the body that was read from storage. */
  function putStored(projectId: string, held: ChapterRecord, content: string): void {
    const chapter = normalizeChapterDraft({ ...held, content }, workspaces.getProjectKind(projectId))
    const key = chapterKey(projectId, held.id)
    ledger.cold.delete(key)
    markStored(key, chapter.content, ledger.heldCount(chapter))
    revision.ignoring(() => putWithBody(projectId, chapter))
  }

  async function readStoredChapter(projectId: string, chapterId: string): Promise<StoredChapter | undefined> {
    const answer = await platformApi.readChapterFromDb({ projectId, chapterId }).catch(() => undefined)
    return answer?.success ? answer.result : undefined
  }

  async function readWhileCold(projectId: string, chapterId: string): Promise<void> {
    const key = chapterKey(projectId, chapterId)
    while (ledger.cold.has(key)) {
      const readRevision = ledger.readRevision(key)
      if (ledger.loadStates.get(key) !== 'loaded') ledger.loadStates.set(key, 'loading')

      const row = await readStoredChapter(projectId, chapterId)
      if (ledger.loadStates.get(key) === 'loaded') deps.flushEditor()
      const held = workspaces.findChapter(projectId, chapterId)
      if (!held) return ledger.forget(key)
      if (readRevision !== ledger.readRevision(key) || !ledger.cold.has(key)) continue
      if (!row) return void ledger.loadStates.set(key, 'error')
      // The row's other fields may be older than the page's: a change in any window is shown in all before it is stored.
      putStored(projectId, held, row.content)
    }
  }

  /** Settles when the body is in memory or its read has failed. It never rejects. */
  function ensureLoaded(projectId: string, chapterId: string): Promise<void> {
    const key = chapterKey(projectId, chapterId)
    if (!workspaces.findChapter(projectId, chapterId)) return Promise.resolve()
    if (!ledger.cold.has(key)) return Promise.resolve(touch(key))
    const load = loads.get(key) ?? readWhileCold(projectId, chapterId).finally(() => loads.delete(key))
    loads.set(key, load)
    return load
  }

  /** Keeps the body in memory until the returned function is called, so readers cannot push each other's out. */
  function hold(key: string): () => void {
    const reader = { key }
    awaited.add(reader)
    return () => void awaited.delete(reader)
  }

  /** An emptied chapter waits for new text while it is open. Once it is left, its stored text comes back. */
  function restoreEmptiedBodies(): void {
    for (const key of ledger.withheld) {
      if (key === keyInStudio()) continue
      ledger.withheld.delete(key)
      const { projectId, chapterId } = splitChapterKey(key)
      const chapter = workspaces.findChapter(projectId, chapterId)
      if (!chapter || ledger.heldCount(chapter) > 0) continue
      markCold(key)
      revision.ignoring(() => workspaces.replaceChapter(projectId, { ...chapter, content: '' }))
      deps.notify(`《${chapter.title}》的正文不能清空，已保留上次保存的内容`)
      void ensureLoaded(projectId, chapterId)
    }
  }

  watch(keyInStudio, restoreEmptiedBodies)

  function wouldErase(projectId: string, chapter: ChapterRecord): boolean {
    const key = chapterKey(projectId, chapter.id)
    return ledger.heldCount(chapter) === 0 && ((ledger.storedCounts.get(key) ?? 0) > 0 || ledger.withheld.has(key))
  }

  function isUnsaved(projectId: string, chapter: ChapterRecord, known: string | undefined): boolean {
    const key = chapterKey(projectId, chapter.id)
    if (ledger.cold.has(key) || wouldErase(projectId, chapter)) return false
    return chapter.content !== (ledger.storedContents.get(key) ?? known)
  }

  function markSnapshotStored(snapshot: WorkspacePayload): void {
    const withoutBody = new Set(snapshot.__coldChapterIds)
    const unused: string[] = []
    for (const [projectId, { chapters }] of Object.entries(snapshot.workspaces)) {
      for (const chapter of chapters) {
        const key = chapterKey(projectId, chapter.id)
        if (withoutBody.has(key) || ledger.cold.has(key) || wouldErase(projectId, chapter)) continue
        markStored(key, chapter.content, ledger.heldCount(chapter))
        if (chapter.content && !ledger.recentlyUsed.has(key)) unused.push(key)
      }
    }
    // Bodies that came by import are the first to go, or every later snapshot would carry the whole book.
    const order = [...unused, ...ledger.recentlyUsed]
    ledger.recentlyUsed.clear()
    for (const key of order) ledger.recentlyUsed.add(key)
    coolSurplus()
  }

  const stored: StoredBodies = {
    wouldErase,
    isUnsaved,
    markSnapshotStored,
    markStored: (projectId, chapterId, content) =>
      markStored(chapterKey(projectId, chapterId), content, getChapterCharacterCount(content)),
    readJoined(projectId, chapterId) {
      deps.flushEditor()
      const chapter = workspaces.findChapter(projectId, chapterId)
      if (!chapter || isUnsaved(projectId, chapter, undefined)) return
      outdate(projectId, chapter)
      void ensureLoaded(projectId, chapterId)
    },
    storedFingerprint(projectId, chapterId) {
      const content = ledger.storedContents.get(chapterKey(projectId, chapterId))
      return content === undefined ? undefined : textFingerprint(content)
    },
    replacedFingerprints() {
      const changed = [...ledger.recentlyUsed].flatMap((key) => {
        const { projectId, chapterId } = splitChapterKey(key)
        const [held, content] = [workspaces.findChapter(projectId, chapterId), ledger.storedContents.get(key)]
        return held && content !== undefined && held.content !== content ? [[key, textFingerprint(content)]] : []
      })
      return Object.fromEntries(changed)
    },
    markWithheld(projectId, chapterId) {
      ledger.withheld.add(chapterKey(projectId, chapterId))
      restoreEmptiedBodies()
    },
  }

  return { ensureLoaded, hold, outdate, putWithBody, readStoredChapter, stored }
}

import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { chapterKey } from '@shared/chapters/chapter-key'
import { conflictCopyOf } from '@shared/chapters/conflict-copy'
import { carryHeading } from '@shared/chapters/heading'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import { normalizeAppSettings } from '@shared/settings/normalize'
import { type PagePatch, shelfPartOf } from '@shared/workspace/patch'
import type { WorkspacePayload } from '@shared/workspace/types'
import { onScopeDispose, watch } from 'vue'
import type { ChapterEditing } from './chapters/editing'
import { keepFormerStoryboards } from './chapters/former-storyboards'
import type { ReplacedDocuments } from './chapters/replaced-documents'
import type { StoreCore } from './core'
import { renumbered, withHeldRecords } from './core/lists'
import type { ImageUnread } from './images/unread'

/** Takes in the single records that the host has written, while the author goes on working. */
export function createWorkspacePatches(
  core: StoreCore,
  editing: ChapterEditing,
  unread: ImageUnread,
  replaced: ReplacedDocuments,
) {
  const { state, ledger, workspaces, books, bodies, persistence, revision } = core
  /** For books that are on their way. */
  const pendingWorkspacePatchesByProject = new Map<string, PagePatch[]>()
  /** Those that came before the first load was over. */
  let early: PagePatch[] = []

  core.resets.add(() => {
    pendingWorkspacePatchesByProject.clear()
    early = []
  })

  function put(patched: WorkspacePayload, projectId: string): void {
    state.projects.value = patched.projects
    const [held, next] = [workspaces.findWorkspace(projectId), patched.workspaces[projectId]]
    if (held && next) {
      // What the author has inserted and others have inserted counts the same places.
      const workspace = withHeldRecords(held, { ...next, outlineItems: renumbered(next.outlineItems) })
      state.projectWorkspaces.value = { ...state.projectWorkspaces.value, [projectId]: workspace }
    }
    state.knowledgeDocuments.value = patched.knowledgeDocuments
    state.referenceWorks.value = patched.referenceWorks
    state.coverWorkbenchHistory.value = patched.coverWorkbenchHistory
    state.theme.value = patched.theme
    if (patched.appSettings !== state.appSettings.value)
      state.appSettings.value = normalizeAppSettings(patched.appSettings)
  }

  /**
   * The author is writing on while others give the chapter a new title. His text goes on under that, and replaces the one that
   * they have carried there. If they have written more than that, the host finds another one and asks him.
   */
  function carryUnsavedText(projectId: string, chapter: ChapterRecord, formerTitle: string): void {
    const key = chapterKey(projectId, chapter.id)
    const stored = ledger.storedContents.get(key)
    if (stored === undefined || chapter.title === formerTitle) return
    const [known, content] = [stored, chapter.content].map((text) => carryHeading(text, formerTitle, chapter.title))
    ledger.storedContents.set(key, known!)
    if (content !== chapter.content) editing.updateChapter(chapter.id, { content }, { projectId })
  }

  /** The text that the author has changed stays; any other is read again when it is needed. */
  function forgetWrittenBody(projectId: string, chapter: ChapterRecord, count: number, formerTitle: string): void {
    const key = chapterKey(projectId, chapter.id)
    const isUnsaved = () =>
      bodies.stored.isUnsaved(projectId, chapter, persistence.agreedChapter(projectId, chapter.id)?.content)
    if (!ledger.cold.has(key) && isUnsaved()) carryUnsavedText(projectId, chapter, formerTitle)
    else {
      ledger.storedCounts.set(key, count)
      bodies.outdate(projectId, chapter)
    }
  }

  /** The open chapter has gone, or stays only for what was typed into it a moment ago. */
  function tellOfDeletion({ projectId, changes }: PagePatch, { id, title }: ChapterRecord): void {
    if (!changes.some(({ op, entityId }) => op === 'delete' && entityId === id)) return
    const isKept = workspaces.findChapter(projectId, id)
    core.notices.call(isKept ? `“${title}”已在别处删除。你正在写，所以保留了下来` : `“${title}”已在别处删除`)
  }

  function keepAsCopies(projectId: string, documents: readonly ChapterParallelDocument[]): void {
    for (const document of documents) {
      core.changeProject(projectId, (held) => ({
        ...held,
        chapterParallelDocuments: [...held.chapterParallelDocuments, conflictCopyOf(document)],
      }))
      core.notices.call(`“${document.title}”在别处有了新稿。你正在写，所以新稿另存为副本`)
    }
  }

  function applyWorkspacePatch(patch: PagePatch): void {
    const { projectId, writtenBodies = {}, newImages = [] } = patch
    // What is being typed must count as the author's.
    core.editorFlushes.call()
    const before = workspaces.findWorkspace(projectId)
    const isInStudio = projectId === state.selectedProjectId.value && state.currentView.value === 'chapter-studio'
    const open = isInStudio ? workspaces.findChapter(projectId, state.selectedChapterId.value) : undefined
    const overtaken = persistence.overtakenDocuments(patch)
    persistence.receivePatch(patch, (patched) => revision.ignoring(() => put(patched, projectId)))
    const after = workspaces.findWorkspace(projectId)
    const known = new Map(before?.chapters.map(({ id, title }) => [id, title]))
    for (const chapter of after?.chapters ?? []) {
      const count = writtenBodies[chapter.id]
      if (!known.has(chapter.id)) ledger.cold.add(chapterKey(projectId, chapter.id))
      if (count !== undefined) forgetWrittenBody(projectId, chapter, count, known.get(chapter.id) ?? chapter.title)
    }
    revision.ignoring(() => workspaces.syncProjectWordCount(projectId))
    if (projectId === state.selectedProjectId.value) {
      workspaces.syncSelectedChapter()
      void bodies.ensureLoaded(projectId, state.selectedChapterId.value)
    }
    if (before && after) {
      unread.markWorkspaceImageAdditions(projectId, before, after)
      replaced.note(before.chapterParallelDocuments, after.chapterParallelDocuments)
      keepFormerStoryboards(projectId, before, after)
    } else unread.markNewImages(projectId, newImages)
    keepAsCopies(projectId, overtaken)
    if (open) tellOfDeletion(patch, open)
    if (patch.notice) core.notices.call(patch.notice)
  }

  /** It came without those that are newer than its load. */
  function applyWaitingPatches(projectId: string): void {
    const waiting = pendingWorkspacePatchesByProject.get(projectId) ?? []
    pendingWorkspacePatchesByProject.delete(projectId)
    for (const patch of waiting) if (!books.cameWith(projectId, patch.serial ?? 0)) applyWorkspacePatch(patch)
  }

  function handleWorkspacePatch(patch: PagePatch): void {
    if (!state.hasHydrated.value) return void early.push(patch)
    if (!state.hasLoadedWorkspace.value) return
    const { projectId, serial = state.patchSerial.value + 1 } = patch
    // The load that this page started with held it already.
    if (serial <= state.patchSerial.value) return
    const isOnItsWay = books.isOnItsWay(projectId)
    if (isOnItsWay) {
      const waiting = pendingWorkspacePatchesByProject.get(projectId) ?? []
      pendingWorkspacePatchesByProject.set(projectId, [...waiting, { ...patch, notice: undefined }])
    }
    applyWorkspacePatch(isOnItsWay || books.cameWith(projectId, serial) ? shelfPartOf(patch) : patch)
    state.patchSerial.value = serial
    // A patch may tell of a project's records before it tells of the project.
    if (!workspaces.findProject(projectId)) void books.ensureProjectWorkspace(projectId)
  }

  books.onArrival(applyWaitingPatches)
  watch(
    state.hasHydrated,
    (isOver) => {
      if (isOver) for (const patch of early.splice(0)) handleWorkspacePatch(patch)
    },
    { flush: 'sync' },
  )
  const unsubscribe = getPlatformBridgeOrNull()?.onWorkspacePatch?.(handleWorkspacePatch)
  if (unsubscribe) onScopeDispose(unsubscribe)
}

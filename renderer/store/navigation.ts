import { hasDesktopBridge } from '@renderer/platform/api'
import { shallowRef, watch } from 'vue'
import type { StoreCore } from './core'
import { lastOpenChapter, rememberOpenChapter } from './core/open-chapters'
import type { AppView, WorkbenchPanel } from './places'

const NOTICEABLE_MS = 300

export type Navigation = ReturnType<typeof createNavigation>

/** Which page is shown, and with which project and chapter. */
export function createNavigation(core: StoreCore) {
  const { state, workspaces, books, bodies, persistence } = core
  const { selectedProjectId, selectedChapterId, currentView, activePanel, pendingChapterInsertion } = state

  let lastRequest = 0
  /** The project that the author has been waiting for long enough to notice. */
  const slowProjectId = shallowRef('')

  /** Brings the book of a project that is about to be opened. False when it cannot be, or something else was opened. */
  async function awaitProject(projectId: string): Promise<boolean> {
    const request = ++lastRequest
    if (workspaces.findWorkspace(projectId)) return true
    const timer = setTimeout(() => (slowProjectId.value = projectId), NOTICEABLE_MS)
    const isThere = await books.ensureProjectWorkspace(projectId)
    clearTimeout(timer)
    if (slowProjectId.value === projectId) slowProjectId.value = ''
    return isThere && request === lastRequest
  }

  /**
   * Opens the project, or none for the empty id, without changing the page. What follows in `andThen` happens with it: at
   * once when the book is in memory. A project that is still awaited gives way to whatever is opened after it.
   */
  async function selectProject(projectId: string, andThen?: () => void): Promise<boolean> {
    if (projectId && !workspaces.findWorkspace(projectId)) {
      if (!(await awaitProject(projectId))) return false
    }
    lastRequest += 1
    if (projectId !== selectedProjectId.value) {
      if (selectedProjectId.value) core.leaveChapter()
      state.currentChapterSelection.value = null
      pendingChapterInsertion.value = null
    }
    selectedProjectId.value = projectId
    workspaces.syncSelectedChapter()
    andThen?.()
    return true
  }

  /** The desktop opens with the project that was selected last. */
  function rememberSelection(): void {
    if (hasDesktopBridge()) persistence.schedulePersist('fast', { isWork: false })
  }

  function showView(view: AppView): void {
    lastRequest += 1
    if (currentView.value === 'chapter-studio' && view !== 'chapter-studio') core.leaveChapter()
    currentView.value = view
  }

  function setPanel(panel: WorkbenchPanel): void {
    activePanel.value = panel
    state.lastWorkbenchPanel.value = panel
    showView('workbench')
  }

  /** Answers whether it is open. */
  async function openProject(projectId: string): Promise<boolean> {
    if (!workspaces.findProject(projectId)) return false
    return selectProject(projectId, () => {
      pendingChapterInsertion.value = null
      setPanel('overview')
    })
  }

  function backToProjects(projectId?: string): void {
    showView('projects')
    if (projectId === selectedProjectId.value) return
    const next = workspaces.findProject(projectId ?? '')?.id ?? ''
    // The one that is left closes at once, also when the next has to come first.
    if (next && !workspaces.findWorkspace(next)) void selectProject('')
    void selectProject(next, rememberSelection)
  }

  function ensureCurrentShortDramaChaptersFromOutline(): void {
    const projectId = selectedProjectId.value
    const held = workspaces.getProjectWorkspace(projectId)
    if (workspaces.getProjectKind(projectId) !== 'short-drama' || held.outlineItems.length === 0) return
    const normalized = workspaces.normalizeWorkspaceForProject(projectId, held)
    if (JSON.stringify(normalized.chapters) === JSON.stringify(held.chapters)) return
    core.changeProject(projectId, () => normalized, { isWork: false })
  }

  /** The page shows the first chapter by itself, as after an import. That doesn't say that its author is there. */
  function isShownUnasked(projectId: string, chapterId: string): boolean {
    const [first] = workspaces.getProjectWorkspace(projectId).chapters
    return chapterId === first?.id && !workspaces.findChapter(projectId, lastOpenChapter(projectId))
  }

  watch([currentView, selectedProjectId, selectedChapterId], ([view, projectId, chapterId]) => {
    if (view !== 'chapter-studio' || !projectId || !chapterId) return
    if (!isShownUnasked(projectId, chapterId)) rememberOpenChapter(projectId, chapterId)
  })

  /** Makes a chapter, or one of its documents, the open one, without changing the page. */
  function focusChapter(chapterId: string, documentId?: string | null): void {
    const leavesDocument = state.activeChapterDocumentSelection.value.type === 'parallel'
    if (chapterId !== selectedChapterId.value || leavesDocument) core.leaveChapter()
    else core.editorFlushes.call()
    selectedChapterId.value = chapterId
    state.activeChapterDocumentSelection.value = documentId
      ? { type: 'parallel', chapterId, documentId }
      : { type: 'main', chapterId }
    pendingChapterInsertion.value = null
    state.currentChapterSelection.value = null
    activePanel.value = 'chapters'
    if (!documentId) void bodies.ensureLoaded(selectedProjectId.value, chapterId)
  }

  function selectChapterDocument(chapterId: string, documentId?: string | null): void {
    focusChapter(chapterId, documentId)
    rememberOpenChapter(selectedProjectId.value, chapterId)
    showView('chapter-studio')
  }

  function openChapterStudio(chapterId?: string): void {
    ensureCurrentShortDramaChaptersFromOutline()
    if (chapterId && chapterId !== selectedChapterId.value) focusChapter(chapterId)
    else if (!selectedChapterId.value) workspaces.syncSelectedChapter()
    pendingChapterInsertion.value = null
    activePanel.value = 'chapters'
    showView('chapter-studio')
    void bodies.ensureLoaded(selectedProjectId.value, selectedChapterId.value)
  }

  function openAdaptationDeconstruction(referenceWorkId = '', { mode }: { mode?: string } = {}): void {
    state.adaptationReferenceWorkId.value = referenceWorkId.trim()
    state.adaptationDeconstructionOpenMode.value = mode === 'new' ? 'new' : 'latest'
    pendingChapterInsertion.value = null
    showView('deconstruction-adaptation')
  }

  async function openWithAnyProject(view: AppView, projectId = selectedProjectId.value): Promise<void> {
    const project = workspaces.findProject(projectId.trim()) ?? state.projects.value[0]
    await selectProject(project?.id ?? selectedProjectId.value, () => {
      showView(view)
      rememberSelection()
    })
  }

  return {
    slowProjectId,
    showView,
    setPanel,
    awaitProject,
    selectProject,
    openProject,
    backToProjects,
    focusChapter,
    selectChapter: (chapterId: string) => selectChapterDocument(chapterId),
    selectChapterDocument,
    openChapterStudio,
    ensureCurrentShortDramaChaptersFromOutline,
    openAdaptationDeconstruction,
    openCoverWorkbenchPage: (projectId?: string) => openWithAnyProject('cover-workbench', projectId),
    openVideoAnalysisPage: (projectId?: string) => openWithAnyProject('video-analysis', projectId),
  }
}

import { defineStore } from 'pinia'
import { createAiRunLog } from './ai-runs'
import { createAiTasks } from './ai-tasks'
import { createAssetAutoImport } from './assets/auto-import'
import { createExtractionLedger } from './assets/extraction-ledger'
import { createPropItems } from './assets/props'
import { createSceneFamilies, createSceneLocations } from './assets/scenes'
import { createVisualStyle } from './assets/visual-style'
import { createAssistantSessions } from './assistant-sessions'
import { createAssetAssociations } from './chapters/asset-associations'
import { createChapterBodies } from './chapters/bodies'
import { createChapterConflictGuard } from './chapters/conflict-guard'
import { createChapterEditing } from './chapters/editing'
import { createChapterHeadings } from './chapters/headings'
import { createChapterList } from './chapters/list'
import { createParallelDocuments } from './chapters/parallel-documents'
import { createReplacedDocuments } from './chapters/replaced-documents'
import { createChapterVersions } from './chapters/versions'
import { createWaitingDocuments } from './chapters/waiting-documents'
import { createStoreCore, type StoreCore } from './core'
import { joinMembers } from './core/join-members'
import type { WorkspaceUpdater } from './core/workspaces'
import { createDeconstructionSync } from './deconstruction-sync'
import { createHandOffs } from './hand-offs'
import { createHostEvents } from './host-events'
import { createHydration } from './hydration'
import { createEntityImages } from './images/entity-images'
import { createHostImageTasks } from './images/host-tasks'
import { createImagePublication } from './images/publication'
import { createImageUnread } from './images/unread'
import { createWebCloudImages } from './images/web-cloud-images'
import { createKnowledge } from './knowledge'
import { createModuleImport } from './module-import'
import { createNavigation } from './navigation'
import { createPartialLoads } from './partial-loads'
import { createProjectDuplication } from './projects/duplicate'
import { createFusionProjects } from './projects/fusion'
import { createProjectImport } from './projects/import'
import { createProjectLifecycle } from './projects/lifecycle'
import { createRemoteSnapshots } from './remote-snapshots'
import { createReviewDrafts } from './review-drafts'
import { createSaving } from './saving'
import { createSettings } from './settings'
import { createCharacters } from './story/characters'
import { createInspiration } from './story/inspiration'
import { createOpeningMerge } from './story/opening'
import { createMemberships, createOrganizations } from './story/organizations'
import { createOutlineItems } from './story/outline'
import { createOutlineVolumes } from './story/outline-volumes'
import { createPlotThreads } from './story/plot-threads'
import { createRelationships } from './story/relationships'
import { createWorkflowDocuments } from './story/workflow-documents'
import { createWorldview } from './story/worldview'
import { createViews } from './views'
import { createWorkspacePatches } from './workspace-patches'

/** General ways to change a workspace. They publish the change; saving it is the caller's business. */
function createWorkspaceUpdates({ state, workspaces, books, persistence }: StoreCore) {
  const { updateProjectWorkspace, syncProjectWordCount, syncSelectedChapter } = workspaces

  function updateCurrentWorkspace(updater: WorkspaceUpdater, { syncWorkspace = true } = {}): void {
    updateProjectWorkspace(state.selectedProjectId.value, updater)
    syncProjectWordCount(state.selectedProjectId.value)
    syncSelectedChapter()
    if (syncWorkspace) persistence.scheduleWorkspaceSync()
    else persistence.cancelPendingWorkspaceSync()
  }

  function updateCurrentWorkspaceShallow(
    updater: WorkspaceUpdater,
    { syncWordCount = true, syncSelection = true, syncWorkspace = true } = {},
  ): void {
    const projectId = state.selectedProjectId.value
    const before = workspaces.findWorkspace(projectId)
    updateProjectWorkspace(projectId, updater)
    if (workspaces.findWorkspace(projectId) === before) return
    if (syncWordCount) syncProjectWordCount(projectId)
    if (syncSelection) syncSelectedChapter()
    if (syncWorkspace) persistence.scheduleWorkspaceSync()
  }

  function updateWorkspaceAssistantSession(
    projectId: string,
    updater: WorkspaceUpdater,
    { syncWorkspace = false } = {},
  ) {
    books.whenHeld(projectId, () => {
      if (updateProjectWorkspace(projectId, updater) && syncWorkspace) persistence.scheduleWorkspaceSync()
    })
  }

  return {
    getProjectWorkspace: workspaces.getProjectWorkspace,
    getChapterContext: workspaces.getChapterContext,
    normalizeWorkspaceForProject: workspaces.normalizeWorkspaceForProject,
    ensureProjectWorkspace: books.ensureProjectWorkspace,
    updateProjectWorkspace,
    syncProjectWordCount,
    syncSelectedChapter,
    updateCurrentWorkspace,
    updateCurrentWorkspaceShallow,
    updateWorkspaceAssistantSession,
  }
}

export type AppStore = ReturnType<typeof useAppStore>

/** All working state of the interface. A subject is one module over the core, and one line here. */
export const useAppStore = defineStore('app', () => {
  const core = createStoreCore()
  const hydration = createHydration(core)
  const navigation = createNavigation(core)
  const bodies = createChapterBodies(core)
  const editing = createChapterEditing(core)
  const chapterList = createChapterList(core, navigation, editing)
  const headings = createChapterHeadings(core, bodies, editing)
  const unread = createImageUnread(core)
  const publication = createImagePublication(core)
  const entityImages = createEntityImages(core, unread, publication)
  const aiTasks = createAiTasks(core)
  const runLog = createAiRunLog(core)
  const reviewDrafts = createReviewDrafts(core)
  const projects = createProjectLifecycle(core, navigation, runLog, unread, reviewDrafts)
  const assistant = createAssistantSessions(core)
  const knowledge = createKnowledge(core, projects)
  const volumes = createOutlineVolumes(core)
  const replacedDocuments = createReplacedDocuments()
  createWorkspacePatches(core, editing, unread, replacedDocuments)

  return joinMembers([
    core.state,
    createViews(core),
    createSaving(core),
    createWorkspaceUpdates(core),
    hydration,
    createRemoteSnapshots(core, hydration, unread, projects),
    createPartialLoads(core),
    navigation,
    createSettings(core),
    projects,
    createProjectImport(projects),
    createProjectDuplication(core, projects),
    createFusionProjects(core, navigation, projects),
    bodies,
    editing,
    chapterList,
    headings,
    createChapterVersions(core, bodies, editing, headings, navigation),
    createParallelDocuments(core, replacedDocuments),
    createWaitingDocuments(core),
    createAssetAssociations(core, editing),
    createChapterConflictGuard(core),
    createModuleImport(core, entityImages, headings, bodies),
    createHandOffs(core),
    volumes,
    createOutlineItems(core, headings, chapterList, volumes),
    createWorkflowDocuments(core),
    createOpeningMerge(core),
    createWorldview(core),
    createCharacters(core, unread),
    createOrganizations(core),
    createMemberships(core),
    createRelationships(core),
    createInspiration(core),
    createPlotThreads(core),
    createVisualStyle(core),
    createSceneFamilies(core, unread),
    createSceneLocations(core, unread),
    createPropItems(core, unread),
    reviewDrafts,
    createExtractionLedger(core),
    createAssetAutoImport(core),
    knowledge,
    createDeconstructionSync(core),
    aiTasks,
    assistant,
    createHostEvents(core, runLog, knowledge, assistant),
    unread,
    entityImages,
    publication,
    createHostImageTasks(core, aiTasks, entityImages),
    createWebCloudImages(core),
    { appendAiRun: runLog.appendAiRun },
  ])
})

import type { useAppStore } from '@renderer/store'
import { isWorkbenchPanel } from '@renderer/store/places'
import { asText, isOneOf } from '@shared/values'
import type { RouteLocationNormalizedLoaded, RouteLocationRaw } from 'vue-router'
import { PLAIN_PAGES, plainPath } from './routes'

export type NavigableStore = ReturnType<typeof useAppStore>
export type ProjectPredicate = (projectId: string) => boolean

type Route = RouteLocationNormalizedLoaded
/** The address to replace the current one with; nothing when it is right. */
type Correction = RouteLocationRaw | undefined

const PROJECTS = '/projects'
const PROJECT_ROUTES = ['workbench', 'chapter-studio', 'project-cover']
const encode = encodeURIComponent

function decodePathSegment(value: unknown): string {
  return asText(Array.isArray(value) ? value[0] : value)
}

function storeHasProject(store: NavigableStore, projectId: string, isAuthorized?: ProjectPredicate): boolean {
  return store.projects.some(({ id }) => id && id === projectId) && (isAuthorized?.(projectId) ?? true)
}

function hasChapter(store: NavigableStore, projectId: string, chapterId: string): boolean {
  return store.getProjectWorkspace(projectId).chapters.some(({ id }) => id === chapterId)
}

/** The address that describes where the store is. */
export function canonicalPathForStore(store: NavigableStore, isAuthorized?: ProjectPredicate): string {
  const { currentView: view, selectedProjectId: projectId } = store
  if (isOneOf(view, PLAIN_PAGES) || view === 'video-analysis') return plainPath(view)
  const passes = storeHasProject(store, projectId, isAuthorized)
  const project = `${PROJECTS}/${encode(projectId)}`

  switch (view) {
    case 'fusion-studio':
      if (projectId && !passes) return PROJECTS
      return passes && store.getProjectWorkspace(projectId).fusionWorkspace
        ? `/fusion/studio?projectId=${encode(projectId)}`
        : plainPath('fusion-setup')
    case 'workbench':
    case 'skills':
      if (!passes) return PROJECTS
      return `${project}/workbench/${isWorkbenchPanel(store.activePanel) ? store.activePanel : 'overview'}`
    case 'chapter-studio':
      if (!passes) return PROJECTS
      if (!store.selectedChapterId) return `${project}/chapters`
      return hasChapter(store, projectId, store.selectedChapterId)
        ? `${project}/chapters/${encode(store.selectedChapterId)}`
        : `${project}/workbench/overview`
    case 'deconstruction-adaptation': {
      const workId = store.adaptationReferenceWorkId
      const mode = store.adaptationDeconstructionOpenMode === 'new' ? '&mode=new' : ''
      return `/deconstruction/adaptation${workId ? `?workId=${encode(workId)}${mode}` : ''}`
    }
    case 'cover-workbench':
      return passes ? `${project}/cover` : '/cover'
    default:
      return PROJECTS
  }
}

/** The project that the route opens. */
function projectOf({ name, params, query }: Route, store: NavigableStore): string {
  if (name === 'fusion-studio') return asText(query.projectId)
  if (name === 'video-analysis') return store.selectedProjectId || (store.projects[0]?.id ?? '')
  return decodePathSegment(params.projectId)
}

/** Whether the panel on show, with its forms, is still there behind the place that the route names. */
export function keepsPanel(store: NavigableStore, route: Route): boolean {
  const isPanelShown = store.currentView === 'workbench' || store.currentView === 'skills'
  const isOtherPanel = route.name === 'workbench' && decodePathSegment(route.params.panel) !== store.activePanel
  const keepsProject =
    isOneOf(route.name, [...PLAIN_PAGES, 'deconstruction-adaptation']) ||
    projectOf(route, store) === store.selectedProjectId
  return isPanelShown && !isOtherPanel && keepsProject
}

/** Moves the store to the place that the route names, once the book is there. */
export async function applyRouteToStore(
  store: NavigableStore,
  route: Route,
  isAuthorized?: ProjectPredicate,
): Promise<Correction> {
  const projectId = projectOf(route, store)
  const mustCome = storeHasProject(store, projectId, isAuthorized) && !store.projectWorkspaces[projectId]
  // Otherwise the book cannot be read, or the author has gone elsewhere meanwhile.
  if (!mustCome || (await store.awaitProject(projectId))) return moveStore(store, route, isAuthorized)
  return canonicalPathForStore(store, isAuthorized)
}

function moveStore(store: NavigableStore, route: Route, isAuthorized?: ProjectPredicate): Correction {
  const { name } = route
  const projectId = decodePathSegment(route.params.projectId)
  const chapterId = decodePathSegment(route.params.chapterId)
  const canonical = () => canonicalPathForStore(store, isAuthorized)

  if (isOneOf(name, PROJECT_ROUTES)) {
    if (!storeHasProject(store, projectId, isAuthorized)) return leaveToProjects(store)
    if (chapterId && !hasChapter(store, projectId, chapterId)) return leaveToProjects(store)
    if (projectId !== store.selectedProjectId) void store.openProject(projectId)
  }
  if (isOneOf(name, PLAIN_PAGES)) {
    store.showView(name)
    return undefined
  }

  switch (name) {
    case 'projects':
      // The store may just have come here with a project selected on purpose.
      if (store.currentView !== 'projects') store.backToProjects()
      return route.path === '/' ? { path: PROJECTS, query: route.query, hash: route.hash, force: true } : undefined
    case 'fusion-studio':
      return applyFusionStudio(store, route, isAuthorized)
    case 'workbench':
      return applyWorkbench(store, projectId, decodePathSegment(route.params.panel)) ? undefined : canonical()
    case 'chapter-studio':
      store.openChapterStudio(chapterId)
      return !chapterId && store.selectedChapterId ? canonical() : undefined
    case 'deconstruction-adaptation':
      return void applyAdaptation(store, route)
    case 'cover':
      void store.selectProject('')
      store.showView('cover-workbench')
      return undefined
    case 'project-cover':
      return void store.openCoverWorkbenchPage(projectId)
    case 'video-analysis':
      return void store.openVideoAnalysisPage()
    default:
      return leaveToProjects(store)
  }
}

function leaveToProjects(store: NavigableStore): Correction {
  store.backToProjects()
  return PROJECTS
}

/** Answers whether the address named the panel that is now shown. */
function applyWorkbench(store: NavigableStore, projectId: string, panel: string): boolean {
  if (panel === 'deconstruction') store.showView('deconstruction-library')
  else if (panel === 'chapters') store.openChapterStudio(store.getProjectWorkspace(projectId).chapters[0]?.id ?? '')
  else store.setPanel(isWorkbenchPanel(panel) ? panel : 'overview')
  return isWorkbenchPanel(panel)
}

function applyAdaptation(store: NavigableStore, { query }: Route): void {
  const workId = asText(query.workId)
  if (workId) {
    store.openAdaptationDeconstruction(workId, { mode: query.mode === 'new' ? 'new' : 'latest' })
    return
  }
  store.adaptationReferenceWorkId = ''
  store.adaptationDeconstructionOpenMode = 'latest'
  store.showView('deconstruction-adaptation')
}

function applyFusionStudio(store: NavigableStore, route: Route, isAuthorized?: ProjectPredicate): Correction {
  const requested = route.query.projectId !== undefined
  const projectId = requested ? asText(route.query.projectId) : store.selectedProjectId
  const passes = storeHasProject(store, projectId, isAuthorized)
  if (requested && !passes) return leaveToProjects(store)
  if (!passes || !store.getProjectWorkspace(projectId).fusionWorkspace) {
    store.showView('fusion-setup')
    return plainPath('fusion-setup')
  }
  void store.openFusionStudio(projectId)
  return requested ? undefined : { path: route.path, hash: route.hash, query: { ...route.query, projectId } }
}

import {
  createMemoryHistory,
  createRouter,
  createWebHashHistory,
  createWebHistory,
  type RouteRecordRaw,
  type Router,
  type RouterHistory,
} from 'vue-router'

/** The store's view decides what is shown; an address only describes it. */
const VqRouteViewAnchor = { render: () => null }

const PATHS = {
  projects: '/projects',
  wizard: '/wizard',
  'fusion-setup': '/fusion/setup',
  'fusion-studio': '/fusion/studio',
  workbench: '/projects/:projectId/workbench/:panel?',
  'chapter-studio': '/projects/:projectId/chapters/:chapterId?',
  'deconstruction-library': '/deconstruction',
  'deconstruction-adaptation': '/deconstruction/adaptation',
  'project-cover': '/projects/:projectId/cover',
  cover: '/cover',
  'fanqie-trends': '/market/fanqie',
  'ip-monitor': '/market/ip-monitor',
  'video-analysis': '/video-analysis',
  'bgm-guide': '/bgm-guide',
}

const routeRecords: RouteRecordRaw[] = [
  ...Object.entries(PATHS).map(([name, path]) => ({
    name,
    path,
    alias: name === 'projects' ? ['/'] : [],
    component: VqRouteViewAnchor,
  })),
  { name: 'not-found', path: '/:rest(.*)*', redirect: '/projects' },
]

/** Pages whose address is the same whatever is selected. */
export const PLAIN_PAGES = [
  'wizard',
  'fusion-setup',
  'deconstruction-library',
  'fanqie-trends',
  'ip-monitor',
  'bgm-guide',
] as const

export function plainPath(page: (typeof PLAIN_PAGES)[number] | 'video-analysis'): string {
  return PATHS[page]
}

/** The query keys that carry state, by route name. */
export const STATE_QUERY_KEYS: Readonly<Record<string, readonly string[]>> = {
  'fusion-studio': ['projectId'],
  'deconstruction-adaptation': ['workId', 'mode'],
}

type RouterHistoryMode = 'web' | 'hash' | 'memory'

function resolveRouterHistoryMode(place: { protocol: string } | undefined = globalThis.location) {
  const modes: Record<string, RouterHistoryMode> = { 'file:': 'hash', 'http:': 'web', 'https:': 'web' }
  return modes[place?.protocol ?? ''] ?? 'memory'
}

export function createVqRouterHistory(mode = resolveRouterHistoryMode()): RouterHistory {
  return { web: createWebHistory, hash: createWebHashHistory, memory: createMemoryHistory }[mode]()
}

export function createVqRouter(history = createVqRouterHistory()): Router {
  return createRouter({ history, routes: routeRecords, scrollBehavior: () => ({ top: 0 }) })
}

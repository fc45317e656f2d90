import { getCurrentScope, onScopeDispose, ref, watch } from 'vue'
import type { LocationQueryRaw, RouteLocation, Router } from 'vue-router'
import { STATE_QUERY_KEYS } from './routes'
import {
  applyRouteToStore,
  canonicalPathForStore,
  keepsPanel,
  type NavigableStore,
  type ProjectPredicate,
} from './store-address'

interface NavigationSyncOptions {
  router: Router
  isProjectAuthorized?: ProjectPredicate
  /** Asked before a step through the history ends the page, panel or chapter on show. */
  mayLeave?: () => boolean | Promise<boolean>
}

type Address = Pick<RouteLocation, 'name' | 'params' | 'query'>

const isSamePage = (one: Address, other: Address): boolean =>
  one.name === other.name &&
  Object.keys({ ...one.params, ...other.params }).every((key) => (one.params[key] || '') === (other.params[key] || ''))

const hasSameState = (one: Address, other: Address): boolean =>
  (STATE_QUERY_KEYS[String(other.name)] ?? []).every((key) => one.query[key] === other.query[key])

/**
 * Keeps the address and the store's place in step, whichever moves first. A move of the store adds a history entry;
 * a correction of the address replaces the current one.
 */
export function useAppNavigationSync(store: NavigableStore, options: NavigationSyncOptions) {
  const { router, isProjectAuthorized, mayLeave = () => true } = options
  let initialized = false
  let draining = false
  let stopped = false
  /** False until the address that the page was opened with has been followed, which may have to wait for a book. */
  const isPlaced = ref(false)

  const canonical = () => canonicalPathForStore(store, isProjectAuthorized)
  const isLive = () => !stopped && store.hasHydrated

  async function pushStoreRoute() {
    const address = canonical()
    const target = router.resolve(address)
    const active = router.currentRoute.value
    if (!isSamePage(active, target)) {
      await router.push(address)
      return
    }
    if (hasSameState(active, target)) return
    const query: LocationQueryRaw = { ...active.query }
    for (const key of STATE_QUERY_KEYS[String(target.name)] ?? []) query[key] = target.query[key]
    await router.push({ path: active.path, hash: active.hash, query })
  }

  /** Applies routes until one needs no correction. Answers whether the store moved on during the last correction. */
  async function applyRoutes(): Promise<boolean> {
    while (isLive()) {
      const route = router.currentRoute.value
      if (!route.matched.length) break
      const correction = await applyRouteToStore(store, route, isProjectAuthorized)
      // While its book was coming, the author went back or on.
      if (router.currentRoute.value !== route) continue
      if (!correction) break

      const storeAddress = canonical()
      const corrected = router.resolve(correction).fullPath
      const failure = await router.replace(correction).catch((error: unknown) => {
        if (router.currentRoute.value === route) throw error
        return true
      })
      const { fullPath } = router.currentRoute.value
      if (fullPath === route.fullPath || (!failure && fullPath === corrected)) return canonical() !== storeAddress
    }
    return false
  }

  async function drainRoutes(first = false) {
    if (draining || !isLive()) return
    draining = true
    let storeMoved = false
    try {
      if (first && !router.currentRoute.value.matched.length) {
        // A memory history has no address of its own, so the store's place wins; elsewhere the opened address does.
        await (router.options.history.location ? router.isReady() : router.replace(canonical()))
      }
      storeMoved = await applyRoutes()
    } finally {
      draining = false
      isPlaced.value = true
    }
    if (storeMoved && isLive()) await pushStoreRoute()
  }

  // Where the store has moved first, or an address is corrected, nobody is on the page any more.
  const removeGuard = router.beforeEach((to) => {
    if (draining || !isLive()) return true
    const place = router.resolve(canonical())
    const isAhead = isSamePage(to, place) && hasSameState(to, place)
    return isAhead || keepsPanel(store, to) || mayLeave()
  })

  const removeHook = router.afterEach((_to, _from, failure) => {
    if (!failure && initialized) void drainRoutes()
  })

  const stopWatching = watch(
    () => ({ ids: store.projects.map(({ id }) => id), address: store.hasHydrated ? canonical() : '' }),
    ({ ids }, before) => {
      if (!isLive()) return
      if (!initialized) {
        initialized = true
        void drainRoutes(true)
        return
      }
      if (draining) return
      const selected = store.selectedProjectId
      if (before?.ids.includes(selected) && !ids.includes(selected)) store.backToProjects()
      void pushStoreRoute()
    },
    { immediate: true, flush: 'post' },
  )

  function stop() {
    stopped = true
    stopWatching()
    removeGuard()
    removeHook()
  }
  if (getCurrentScope()) onScopeDispose(stop)

  return { isPlaced, stop }
}

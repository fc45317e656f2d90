import { type DefaultOptions, QueryClient, VueQueryPlugin } from '@tanstack/vue-query'
import type { App } from 'vue'
import type { Router } from 'vue-router'

const vqQueryDefaults = {
  staleTime: 15_000,
  gcTime: 5 * 60_000,
  retry: 1,
  refetchOnWindowFocus: true,
  refetchOnReconnect: true,
}

function createVqQueryClient({ queries, mutations }: DefaultOptions = {}): QueryClient {
  return new QueryClient({ defaultOptions: { queries: { ...vqQueryDefaults, ...queries }, mutations } })
}

const vqQueryClient = createVqQueryClient()

const served = new WeakSet<App>()

export function installWebFoundation(app: App, router: Router): void {
  if (served.has(app)) return
  served.add(app)
  app.use(router).use(VueQueryPlugin, { queryClient: vqQueryClient })
}

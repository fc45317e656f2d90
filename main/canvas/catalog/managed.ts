import type { CloudClient } from '@main/cloud/client'
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'

/** Long enough that a card's request does not ask the cloud again for what the page has just shown. */
const MANAGED_CATALOG_CACHE_MS = 15_000

interface Dependencies {
  cloud: Pick<CloudClient, 'getDuskmerePublicSession'>
  fetchCanvasRuntimeModels(): Promise<CanvasModelCatalog>
}

/** The catalog of the account and team that are signed in now. Whoever asks while it is being read shares the reading. */
export function createManagedModelCatalog({ cloud, fetchCanvasRuntimeModels }: Dependencies) {
  let kept: { scopeKey: string; catalog: Promise<CanvasModelCatalog>; expiresAt: number } | undefined

  return async function fetchCanvasManagedModelCatalog(): Promise<CanvasModelCatalog> {
    const session = await cloud.getDuskmerePublicSession()
    const { cloudBaseUrl, user, activeOrganizationId, activeTeamId } = session ?? {}
    const scopeKey = [cloudBaseUrl, user?.id, activeOrganizationId, activeTeamId].join(' ')
    if (kept?.scopeKey === scopeKey && kept.expiresAt > Date.now()) return kept.catalog

    const reading = { scopeKey, catalog: fetchCanvasRuntimeModels(), expiresAt: Number.POSITIVE_INFINITY }
    kept = reading
    try {
      const catalog = await reading.catalog
      reading.expiresAt = Date.now() + MANAGED_CATALOG_CACHE_MS
      return catalog
    } catch (error) {
      if (kept === reading) kept = undefined
      throw error
    }
  }
}

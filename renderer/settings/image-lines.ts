import { platformApi } from '@renderer/platform/api'
import type { CloudModelCatalog } from '@shared/cloud/types'

/** Adds the image lines, for which nothing else should wait. When they cannot be read, the catalogue stays as it is. */
export async function withImageLines(catalog: CloudModelCatalog): Promise<CloudModelCatalog> {
  if (catalog.imageModels) return catalog
  const answer = await platformApi.fetchDuskmereImageModels().catch(() => undefined)
  return answer?.success ? { ...catalog, ...answer.result } : catalog
}

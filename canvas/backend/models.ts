import type { ProjectedCatalog } from '@shared/canvas/catalog/projected'
import { takesImageResolution } from '@shared/images/models'
import type { JimengLocalModel } from '@shared/jimeng/models'
import { asRecord } from '@shared/values'
import { withJimengModels } from '../board/jimeng-models'
import type { GatewayClient } from './gateway'

/** None while the account's session is not known to be valid. */
async function listJimengModels({ getJson }: GatewayClient, signal?: AbortSignal): Promise<JimengLocalModel[]> {
  const { result } = await getJson('/api/v2/jimeng-local/status', { signal })
  if (!asRecord(result).valid) return []
  const { models } = await getJson('/api/v2/jimeng-local/models', { signal })
  return models as JimengLocalModel[]
}

/** Without the resolutions of models whose line takes none: to choose one would change nothing. */
function withoutIdleResolutions(catalog: ProjectedCatalog): ProjectedCatalog {
  const image = catalog.modelsByType.image.map((model) =>
    takesImageResolution(model.value) ? model : { ...model, resolutions: [] },
  )
  return { ...catalog, modelsByType: { ...catalog.modelsByType, image } }
}

/** The models that cards can use at this moment. */
export async function readCatalog(gateway: GatewayClient, signal?: AbortSignal): Promise<ProjectedCatalog> {
  const [catalog, own] = await Promise.all([
    gateway.getJson('/api/v2/vq/model-catalog', { signal }),
    listJimengModels(gateway, signal).catch(() => []),
  ])
  return withJimengModels(withoutIdleResolutions(catalog as unknown as ProjectedCatalog), own)
}

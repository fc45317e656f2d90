import type { ProjectedCatalog } from '@shared/canvas/catalog/projected'
import { isJimengLocalModelId } from '@shared/cloud/supported-lines'
import { takesImageResolution } from '@shared/images/models'
import type { JimengLocalModel } from '@shared/jimeng/models'
import { asRecord } from '@shared/values'
import type { CanvasCard } from '../board/card'
import { withJimengModels } from '../board/jimeng-models'
import { type GatewayClient, GatewayError } from './gateway'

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

const UNAVAILABLE = 'CANVAS_MANAGED_MODEL_CATALOG_UNAVAILABLE'

/** Without a list nothing is ordered. The gateway cannot tell why there is none, and would advise another model. */
async function readCloudCatalog(gateway: GatewayClient, signal?: AbortSignal): Promise<ProjectedCatalog> {
  try {
    return (await gateway.getJson('/api/v2/vq/model-catalog', { signal })) as unknown as ProjectedCatalog
  } catch (error) {
    if (!(error instanceof GatewayError) || error.code !== UNAVAILABLE) throw error
    throw gateway.account() === ''
      ? new GatewayError('砚舟写作账号已退出，没有提交生成。\n处理办法：回到砚舟写作登录后再试。', 401, error.code)
      : new GatewayError(
          '暂时读不到云端的模型列表，没有提交生成。\n处理办法：检查网络，稍后再试。',
          error.status,
          error.code,
        )
  }
}

/** The models that cards can use at this moment. */
export async function readCatalog(gateway: GatewayClient, signal?: AbortSignal): Promise<ProjectedCatalog> {
  const [catalog, own] = await Promise.all([
    readCloudCatalog(gateway, signal),
    listJimengModels(gateway, signal).catch(() => []),
  ])
  return { ...catalog, modelsByType: withJimengModels(withoutIdleResolutions(catalog).modelsByType, own) }
}

const NO_MODELS = { agent: [], text: [], image: [], video: [], audio: [], lipsync: [] }

/** What this card's model is chosen from. One of the author's own account needs nothing of the cloud. */
export async function readCatalogFor(
  { model }: CanvasCard,
  gateway: GatewayClient,
): Promise<Pick<ProjectedCatalog, 'modelsByType'>> {
  if (!isJimengLocalModelId(model)) return readCatalog(gateway)
  return { modelsByType: withJimengModels(NO_MODELS, await listJimengModels(gateway).catch(() => [])) }
}

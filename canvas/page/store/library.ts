import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { ProjectedCatalog } from '@shared/canvas/catalog/projected'
import { errorMessage } from '@shared/values'
import { ref, shallowRef } from 'vue'
import type { CardReference } from '../../board/card'
import { askBackend } from '../backend'

/** What cards work with: the project's assets, and the models of the account. */
export function createProjectLibrary() {
  const assets = shallowRef<CanvasAssetReference[]>([])
  /** What deleted chapters have made. */
  const left = shallowRef<CardReference[]>([])
  const catalog = shallowRef<ProjectedCatalog>()
  const catalogFailure = ref('')

  async function loadAssets(): Promise<void> {
    const library = await askBackend<{ assets: CanvasAssetReference[]; left: CardReference[] }>(
      '/api/vq/managed-assets',
    )
    assets.value = library.assets
    left.value = library.left
  }

  async function loadCatalog(): Promise<void> {
    try {
      catalog.value = await askBackend<ProjectedCatalog>('/api/vq/model-catalog')
      catalogFailure.value = ''
    } catch (error) {
      catalogFailure.value = errorMessage(error)
    }
  }

  return { assets, left, catalog, catalogFailure, loadAssets, loadCatalog }
}

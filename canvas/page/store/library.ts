import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { ProjectedCatalog } from '@shared/canvas/catalog/projected'
import { errorMessage } from '@shared/values'
import { ref, shallowRef } from 'vue'
import { askBackend } from '../backend'

/** What cards work with: the project's assets, and the models of the account. */
export function createProjectLibrary() {
  const assets = shallowRef<CanvasAssetReference[]>([])
  const catalog = shallowRef<ProjectedCatalog>()
  const catalogFailure = ref('')

  async function loadAssets(): Promise<void> {
    assets.value = (await askBackend<{ assets: CanvasAssetReference[] }>('/api/vq/managed-assets')).assets
  }

  async function loadCatalog(): Promise<void> {
    try {
      catalog.value = await askBackend<ProjectedCatalog>('/api/vq/model-catalog')
      catalogFailure.value = ''
    } catch (error) {
      catalogFailure.value = errorMessage(error)
    }
  }

  return { assets, catalog, catalogFailure, loadAssets, loadCatalog }
}

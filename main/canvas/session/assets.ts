import type { CanvasAssetReference, CanvasLocalSource } from '@shared/canvas/asset-reference'
import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'

/** What the canvas may know of the media of a project. */
export interface CanvasAssets {
  getManagedAssets(projectId: string): CanvasAssetReference[]
  getChapterIds(projectId: string): string[] | undefined
  /** Those that belong to one chapter. */
  getEpisodeAssets(projectId: string, chapterId: string): Promise<CanvasAssetReference[]>
  /** What a storyboard's cards take from the project. */
  getStoryboardContext(projectId: string, documentId: string): Promise<CanvasStoryboardContext>
  /** Where the bytes of an asset lie on this machine. */
  resolveLocalAssetSource(assetId: string, projectId: string): Promise<CanvasLocalSource | null>
  /** The https address of an asset's copy in the cloud, which is uploaded first where there is none. */
  resolveManagedAssetReference(assetId: string, projectId: string): Promise<string | undefined>
}

import { type AssetFiles, statusOfAsset } from '@main/asset-files/files'
import type { CanvasAssets } from '@main/canvas/session/assets'
import { relativeManagedPath } from '@main/support/managed-path'
import { readRenamed } from '@main/workspace/cast'
import { readStoredChapterBody } from '@main/workspace/chapters'
import type { WorkspaceStore } from '@main/workspace/store'
import type { CanvasLocalSource } from '@shared/canvas/asset-reference'
import { isAssetRelativePath, isCloudAssetMediaReference, slashedPath } from '@shared/images/references'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { managedAssetsForChapter } from './episode-assets'
import { createManagedAssetIndexes } from './managed-index'
import { createMediaReferences, type MediaReferenceOptions } from './media-references'
import { MediaReferenceError } from './reference-error'
import { withScriptChanges } from './script-changes'
import { storyboardContext } from './storyboard-context'

const INLINE_MEDIUM = /^data:(?:image\/(?:png|jpeg|webp|gif)|audio\/(?:mpeg|wav|ogg|mp4|aac));base64,/i

/** Where the bytes of a stored reference lie. A file that only the cloud has is brought here first. */
async function localSourceForManagedAsset(
  reference: string,
  { dataDirectory, assets }: { dataDirectory: string; assets: Pick<AssetFiles, 'localFile'> },
): Promise<CanvasLocalSource | null> {
  if (INLINE_MEDIUM.test(reference)) return { dataUrl: reference }
  if (!isAssetRelativePath(slashedPath(reference)) && !isCloudAssetMediaReference(reference)) return null
  const relativePath = relativeManagedPath(dataDirectory, await assets.localFile(reference))
  return relativePath ? { rootPath: dataDirectory, relativePath: slashedPath(relativePath) } : null
}

interface CanvasAssetOptions extends Omit<MediaReferenceOptions, 'assets'> {
  workspace: Pick<WorkspaceStore, 'assets' | 'dataDirectory' | 'ensureWorkspaceDb' | 'getLatestWorkspaceSnapshot'>
}

export function createCanvasAssets({ workspace, ...options }: CanvasAssetOptions): CanvasAssets {
  const { assets } = workspace
  const managedAssetIndexForProject = createManagedAssetIndexes()
  const references = createMediaReferences({ ...options, assets })

  function readIndex(projectId: string) {
    const snapshot = workspace.getLatestWorkspaceSnapshot()
    const project = snapshot?.workspaces[projectId]
    const kind = snapshot?.projects.find(({ id }) => id === projectId)?.projectKind
    return project && { project, kind, index: managedAssetIndexForProject(projectId, project) }
  }
  const drawnAt = (source: string) => statusOfAsset(assets, source)?.mtime.toISOString()
  const sourceOf = (projectId: string, assetId: string) => readIndex(projectId)?.index.byId.get(assetId)?.source

  async function resolveLocalAssetSource(assetId: string, projectId: string) {
    const source = sourceOf(projectId, assetId)
    return source ? localSourceForManagedAsset(source, workspace) : null
  }

  /** A team's medium is brought here first, and then counts as any other file. */
  async function materializedSource(source: string | undefined): Promise<string | undefined> {
    if (!source || !isCloudAssetMediaReference(source)) return source
    try {
      const local = await localSourceForManagedAsset(source, workspace)
      return local && 'relativePath' in local ? local.relativePath : source
    } catch (error) {
      throw new MediaReferenceError('cloud-url', error)
    }
  }

  return {
    getManagedAssets: (projectId) => readIndex(projectId)?.index.assets ?? [],
    getChapterIds: (projectId) => readIndex(projectId)?.project.chapters.map(({ id }) => id),
    async getEpisodeAssets(projectId, chapterId) {
      const db = await workspace.ensureWorkspaceDb()
      const known = readIndex(projectId)
      if (!known) return []
      const content = readStoredChapterBody(db, projectId, chapterId) ?? ''
      return managedAssetsForChapter(known.index, known.project, chapterId, content)
    },
    async getStoryboardContext(projectId, documentId) {
      const db = await workspace.ensureWorkspaceDb()
      const known = readIndex(projectId)
      if (!known) return {}
      const context = storyboardContext(known.index, known.project, documentId, known.kind, drawnAt)
      const document = known.project.chapterParallelDocuments.find(({ id }) => id === documentId)
      const body = document && readStoredChapterBody(db, projectId, document.chapterId)
      if (body === undefined) return context
      const renamed = readRenamed(db, projectId)
      return { ...withScriptChanges(context, document!, getPlainTextFromEditorContent(body), renamed), renamed }
    },
    resolveLocalAssetSource,
    async resolveManagedAssetReference(assetId, projectId) {
      const source = await materializedSource(sourceOf(projectId, assetId))
      return references.resolveWorkspaceMediaReference(projectId, source)
    },
  }
}

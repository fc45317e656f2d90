import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import { resolveEpisodeImageOverride } from '@shared/images/image-overrides'
import { parseStoryboardSegmentHeading } from '@shared/storyboard/segment-blocks'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { productionInput } from '@shared/storyboard/units/document-input'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ManagedAsset, ManagedAssetIndex } from './managed-index'

/** What the project says of a storyboard's cards, beside its text. */
export function storyboardContext(
  index: ManagedAssetIndex,
  { characters, chapters, chapterParallelDocuments }: ProjectWorkspace,
  documentId: string,
): CanvasStoryboardContext {
  const people = characters.map(({ name }) => name.trim()).filter(Boolean)
  const document = chapterParallelDocuments.find(({ id }) => id === documentId)
  if (!document) return { people, chosenImages: [] }
  const { aspectRatio: ratio, duration } = document.storyboardOptions ?? {}
  const overrides = chapters.find(({ id }) => id === document.chapterId)?.assetAssociationOverrides
  const assetKeys = [...new Set(overrides?.imageOverrides?.map(({ assetKey }) => assetKey))]
  const { units } = assetKeys.length ? compileScriptSplitProductionDocument(productionInput(document)) : { units: [] }
  const episodeSegments = units.map(({ rawBlock }) => rawBlock)

  const assets = [...index.byId.values()].filter(({ reference }) => reference.kind === 'image')
  const chosenImages = assetKeys.flatMap((assetKey) => {
    const entityId = assetKey.slice(assetKey.indexOf(':') + 1)
    const bySource = new Map<string, ManagedAsset>()
    for (const asset of assets) if (asset.entityIds.has(entityId)) bySource.set(asset.source, asset)
    const images = [...bySource.keys()]
    return units.flatMap(({ title, rawBlock: segmentText }) => {
      // A deleted segment leaves a gap: the third one may be video 4.
      const video = parseStoryboardSegmentHeading(title)?.videoNumber
      const query = { assetKey, images, segmentText, documentId, episodeSegments }
      const chosen = bySource.get(resolveEpisodeImageOverride(overrides, query) ?? '')
      return chosen && video ? [{ video, assetId: chosen.reference.assetId }] : []
    })
  })
  return {
    ...{ people, chosenImages },
    ...(ratio && ratio !== 'auto' && { ratio }),
    ...(duration && { duration: Number(duration) }),
  }
}

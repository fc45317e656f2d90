import type { AppStore } from '@renderer/store'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { findEpisodeImageOverride, normalizeEpisodeImageOverrides } from '@shared/images/image-overrides'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { productionInput } from '@shared/storyboard/units/document-input'

const segmentTexts = (document: ChapterParallelDocument) =>
  compileScriptSplitProductionDocument(productionInput(document)).units.map(({ rawBlock }) => rawBlock)

/** A segment for which the author has chosen a picture is known by its text. A repair takes the choice along. */
export function carrySegmentImages(
  store: AppStore,
  projectId: string,
  before: ChapterParallelDocument,
  repaired: ChapterParallelDocument,
): void {
  const { id, chapterId } = before
  const chapter = store.projectWorkspaces[projectId]?.chapters.find((one) => one.id === chapterId)
  const choices = chapter?.assetAssociationOverrides.imageOverrides
  if (!chapter || !choices?.some(({ documentId }) => documentId === id)) return

  const own = choices.filter(({ documentId }) => documentId === id)
  const images = own.map(({ imagePath }) => imagePath)
  const assetKeys = [...new Set(own.map(({ assetKey }) => assetKey))]
  const [episodeSegments, after] = [segmentTexts(before), segmentTexts(repaired)]
  // With one of them gone, each of the others is still known by its text.
  if (after.length !== episodeSegments.length) return
  const carried = episodeSegments.flatMap((segmentText, index) =>
    assetKeys.flatMap((assetKey) => {
      const query = { assetKey, images, documentId: id, segmentText, episodeSegments }
      const choice = findEpisodeImageOverride({ imageOverrides: own }, query)
      return choice ? { ...choice, segmentText: after[index] ?? segmentText } : []
    }),
  )
  // The choice for the text before holds again when the author undoes the repair.
  const imageOverrides = normalizeEpisodeImageOverrides([...choices, ...carried])
  const assetAssociationOverrides = { ...chapter.assetAssociationOverrides, imageOverrides }
  store.updateChapter(chapterId, { assetAssociationOverrides }, { projectId })
}

/** What the author has made of a document lives on beside the text that takes its place, with the pictures chosen for it. */
export function keepCopy(
  store: AppStore,
  projectId: string,
  copied: ChapterParallelDocument,
  copy: ChapterParallelDocument,
) {
  store.upsertChapterParallelDocument(projectId, copy)
  const chapter = store.projectWorkspaces[projectId]?.chapters.find(({ id }) => id === copied.chapterId)
  const choices = chapter?.assetAssociationOverrides.imageOverrides ?? []
  const own = choices.filter(({ documentId }) => documentId === copied.id)
  if (!chapter || own.length === 0) return
  const imageOverrides = [...choices, ...own.map((choice) => ({ ...choice, documentId: copy.id }))]
  const assetAssociationOverrides = { ...chapter.assetAssociationOverrides, imageOverrides }
  store.updateChapter(chapter.id, { assetAssociationOverrides }, { projectId })
}

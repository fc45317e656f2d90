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

type Place = Pick<ChapterParallelDocument, 'id' | 'chapterId'>

/** The pictures chosen for segments go along to another document that has these, too. */
export function copySegmentImages(store: AppStore, projectId: string, from: Place, to: Place): void {
  const [source, target] = [from, to].map(({ chapterId }) =>
    store.projectWorkspaces[projectId]?.chapters.find(({ id }) => id === chapterId),
  )
  const chosen = source?.assetAssociationOverrides.imageOverrides?.filter(({ documentId }) => documentId === from.id)
  if (!target || !chosen?.length) return
  const copies = chosen.map((choice) => ({ ...choice, documentId: to.id }))
  const choices = target.assetAssociationOverrides.imageOverrides ?? []
  const imageOverrides = normalizeEpisodeImageOverrides([...copies, ...choices])
  const assetAssociationOverrides = { ...target.assetAssociationOverrides, imageOverrides }
  store.updateChapter(target.id, { assetAssociationOverrides }, { projectId })
}

/** What the author has made of a document lives on beside the text that takes its place, with the pictures chosen for it. */
export function keepCopy(
  store: AppStore,
  projectId: string,
  copied: ChapterParallelDocument,
  copy: ChapterParallelDocument,
) {
  store.upsertChapterParallelDocument(projectId, copy)
  copySegmentImages(store, projectId, copied, copy)
}

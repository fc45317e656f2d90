import type { AppStore } from '@renderer/store'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { normalizeEpisodeImageOverrides } from '@shared/images/image-overrides'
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

  const texts = segmentTexts(repaired)
  const textAfter = new Map(segmentTexts(before).map((text, index) => [text, texts[index] ?? text]))
  const carried = choices.flatMap((choice) => {
    const segmentText = choice.documentId === id && textAfter.get(choice.segmentText ?? '')
    return segmentText ? { ...choice, segmentText } : []
  })
  // The choice for the text before holds again when the author undoes the repair.
  const imageOverrides = normalizeEpisodeImageOverrides([...choices, ...carried])
  const assetAssociationOverrides = { ...chapter.assetAssociationOverrides, imageOverrides }
  store.updateChapter(chapterId, { assetAssociationOverrides }, { projectId })
}

/*
 * Turns the marks drawn on a card's enlarged picture into a new stored picture. The open card is
 * held as a key, and both the card and its picture are derived from it. Saving has the platform
 * render the marks into the picture, then branches on the card's kind: a temporary card yields
 * another temporary asset of the chapter, any other kind yields an image for its owner, which the
 * card then shows.
 */
import { storeImage } from '@renderer/assets/images/storing'
import { platformApi } from '@renderer/platform/api'
import type { AnnotationMark } from '@shared/images/annotations'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref } from 'vue'
import type { EpisodeAssetCard } from './cards'
import type { EpisodeAssets } from './use-episode-assets'

const TEMPORARY_FAILED = '标注临时素材保存失败'
const ALTERNATE_FAILED = '备用图保存失败'

/** The large view of a card's picture, where marks make a new picture of it. */
export function useEpisodePreview(assets: EpisodeAssets) {
  const { store, message, kits } = assets
  const cardKey = ref('')
  const saving = ref(false)
  // Without a match the card is undefined and the picture empty, so saving and stepping do
  // nothing.
  const card = computed(() => assets.cards.find(({ key }) => key === cardKey.value))
  const image = computed(() => (card.value ? assets.shownImage(card.value) : ''))

  async function saveTemporary(dataUrl: string, { name }: EpisodeAssetCard, projectId: string, chapterId: string) {
    if (!chapterId) throw new Error('当前分集已切换')
    // Cuts the last extension only: "a.b.jpg" becomes "a.b-标注.png".
    const fileName = `${name.replace(/\.[^.]*$/, '')}-标注.png`
    const answer = await platformApi.saveEpisodeTemporaryAssetImage({ dataUrl, projectId, chapterId, fileName })
    if (!answer.success) throw new Error(answer.error || TEMPORARY_FAILED)
    await store.addTemporaryImages(projectId, chapterId, [answer.asset])
    message.success('标注图片已保存为新的临时素材')
  }

  async function saveAlternate(dataUrl: string, { key, kind, id }: EpisodeAssetCard, projectId: string) {
    if (kind === 'temporary') return
    const kit = kits[kind]
    // Must finish before the image is stored; if it rejects, nothing is stored and the caller
    // shows the error.
    await kit.ensureSaved()
    const stored = await storeImage(
      kit,
      kit.ownerOf(id, projectId),
      { dataUrl },
      { failure: ALTERNATE_FAILED, markUnread: false },
    )
    // Falls back to the last of all images when none is reported as added. With neither, the card
    // keeps its present picture.
    const added = stored.addedImages[0] ?? stored.images.at(-1)
    if (added) assets.browsed.set(key, added)
    if (stored.warning) message.warning(stored.warning)
    message.success('标注图片已保存并切换到新的备用图')
  }

  async function savePreviewAsAlternate(annotations: AnnotationMark[], shownWidth?: number): Promise<void> {
    // Read before the first await, so that opening another card or switching chapter during the
    // rendering cannot redirect the result.
    const [shown, source] = [card.value, image.value]
    const { selectedProjectId: projectId, selectedChapterId: chapterId } = store
    if (!shown || !source || annotations.length === 0 || saving.value || assets.isReadonly) return
    saving.value = true
    try {
      const rendered = await platformApi.renderAnnotatedAssetImage({ source, annotations, shownWidth })
      if (!rendered.success) throw new Error(rendered.error || '标注图片合成失败')
      if (shown.kind === 'temporary') await saveTemporary(rendered.dataUrl, shown, projectId, chapterId)
      else await saveAlternate(rendered.dataUrl, shown, projectId)
    } catch (error) {
      message.error(errorMessage(error, ALTERNATE_FAILED))
    } finally {
      saving.value = false
    }
  }

  return proxyRefs({
    card,
    image,
    saving,
    open: ({ key }: EpisodeAssetCard) => (cardKey.value = key),
    close: () => (cardKey.value = ''),
    step: (direction: 1 | -1) => card.value && assets.step(card.value, direction),
    savePreviewAsAlternate,
  })
}

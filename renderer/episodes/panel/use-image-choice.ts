import { makeCover } from '@renderer/assets/images/storing'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref, shallowRef } from 'vue'
import type { EpisodeAssetCard } from './cards'
import type { EpisodeAudit } from './use-audit'
import type { EpisodeAssets } from './use-episode-assets'

type ImageScope = 'project' | 'episode' | 'segment'
export type ImageChoice = ReturnType<typeof useImageChoice>

interface Target {
  key: string
  image: string
  /** What the author was looking at. */
  auditScope: string
  segmentText?: string
}

/** For how much a picture is to stand for its asset: the project, the episode or one segment. */
export function useImageChoice(assets: EpisodeAssets, audit: EpisodeAudit) {
  const { store, message, kits } = assets
  const target = shallowRef<Target>()
  const scope = ref<ImageScope>('episode')
  /** Also puts the picture in the place of the one that goes with the script split. */
  const syncSingleAttachment = ref(false)
  const saving = ref(false)
  const card = computed(() => assets.cards.find(({ key }) => key === target.value?.key))

  function open(chosen: EpisodeAssetCard): void {
    const image = assets.shownImage(chosen)
    if (!image || assets.isReadonly) return
    scope.value = audit.segment ? 'segment' : 'episode'
    syncSingleAttachment.value = false
    target.value = { key: chosen.key, image, auditScope: audit.scope, segmentText: audit.segment?.rawBlock }
  }

  function close(): void {
    if (!saving.value) target.value = undefined
  }

  async function saveForProject({ kind, id }: EpisodeAssetCard, image: string): Promise<void> {
    if (kind === 'temporary') return
    const kit = kits[kind]
    const warning = await makeCover(kit, kit.ownerOf(id), image)
    if (warning) message.warning(warning)
    const saved = await store.persistWorkspace()
    if (!saved.success || saved.skipped) throw new Error(saved.error || '项目默认图尚未持久化，请重试')
  }

  /** Nothing when the segment cannot be told from the others for certain. */
  function segmentOf({ segmentText }: Target) {
    const isOnlyOne = audit.segments.filter(({ rawBlock }) => rawBlock === segmentText).length === 1
    return !audit.pending && audit.document && segmentText && isOnlyOne
      ? {
          documentId: audit.document.id,
          segmentText,
          episodeSegments: audit.segments.map(({ rawBlock }) => rawBlock),
        }
      : undefined
  }

  async function save({ clear = false } = {}): Promise<void> {
    const [choice, shown] = [target.value, card.value]
    if (!choice || !shown || shown.kind === 'temporary' || assets.isReadonly || saving.value) return
    if (clear && scope.value === 'project') return
    if (choice.auditScope !== audit.scope || !shown.images.includes(choice.image)) {
      target.value = undefined
      return void message.warning('分镜段或图片已变化，请重新选择')
    }
    const segment = scope.value === 'segment' ? segmentOf(choice) : {}
    if (!segment) return void message.warning('请选择可唯一定位的分镜段')

    const isCurrent = () => choice.auditScope === audit.scope
    saving.value = true
    try {
      if (scope.value === 'project') await saveForProject(shown, choice.image)
      else {
        const imagePath = clear ? null : choice.image
        const entry = { assetKey: choice.key, imagePath, ...segment }
        await store.setEpisodeImageOverride(store.selectedProjectId, store.selectedChapterId, entry)
      }
      if (!isCurrent()) return
      const replacesAttachment = scope.value === 'episode' && !clear && syncSingleAttachment.value
      if (replacesAttachment && assets.selectedImages(shown).length === 1) assets.select(shown, [choice.image])
      assets.browsed.delete(choice.key)
      target.value = undefined
      message.success(clear ? '已清除该范围的图片覆盖' : '已保存图片选择')
    } catch (error) {
      if (isCurrent()) message.error(errorMessage(error, '图片选择保存失败'))
    } finally {
      saving.value = false
    }
  }

  return proxyRefs({ target, card, scope, syncSingleAttachment, saving, open, close, save })
}

import { type AssetRecord, allImagesOf, assetImagesOf } from '@shared/assets/kinds'
import { lookNameOf } from '@shared/characters/appearance'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref, shallowRef, watch } from 'vue'
import type { AssetEditor } from '../editor'
import { type AssetKit, looksIn } from '../kit'
import { imageRunsOf } from '../tasks/image-task'
import { saveImageToFile } from './files'
import { type RetouchRules, useImagePreview } from './preview'
import { confirmImageRemoval, confirmImagesRemoval } from './removal'
import { makeCover } from './storing'
import { useImageUploads } from './uploads'

export type AssetImageList = ReturnType<typeof useAssetImageList>

/** The image at this place of its list. */
export const captionOf = ({ wording }: AssetKit, index: number) => (index === 0 ? wording.cover : `备选 ${index + 1}`)

/** Of several looks that lose their pictures, too. */
function describeUses(record: AssetRecord | undefined, images: readonly string[]): string {
  const looks = record ? looksIn(record, ...images) : []
  const which = images.length > 1 ? '这些' : '这张'
  return looks.length > 0 ? `${which}图片正被 ${looks.join('、')} 使用，删除后会同时移除这些版本中的引用。` : ''
}

/** The dialog in which several images of the edited record are deleted at once. */
function useTidying(kit: AssetKit, editor: AssetEditor) {
  const visible = ref(false)
  const busy = ref(false)
  const ownImages = { noun: `${kit.label}图片`, images: () => (editor.record ? allImagesOf(editor.record) : []) }
  const subject = shallowRef<{ noun: string; images(): readonly string[] }>(ownImages)
  const images = computed(() => subject.value.images())
  const labels = computed(() => {
    const { record } = editor
    const [cover] = record ? assetImagesOf(record) : []
    const usesOf = (image: string) => [...(image === cover ? [kit.wording.cover] : []), ...looksIn(record!, image)]
    return new Map(record && images.value.map((image) => [image, usesOf(image).join('、')]))
  })

  /** By default the record's pictures; a scene may pass its palettes. */
  function open(offered: typeof subject.value = ownImages): void {
    subject.value = offered
    visible.value = images.value.length > 0
    if (!visible.value) kit.message.info(`当前没有可整理的${offered.noun}`)
  }

  async function confirm(chosen: readonly string[]): Promise<void> {
    if (!editor.owner || busy.value) return
    const offered = chosen.filter((image) => images.value.includes(image))
    const removal = { noun: subject.value.noun, preface: describeUses(editor.record, offered) }
    const isGone = await confirmImagesRemoval(kit, editor.owner, offered, removal, () => (busy.value = true))
    busy.value = false
    visible.value &&= !isGone
  }

  const noun = computed(() => subject.value.noun)
  return proxyRefs({
    visible,
    busy,
    noun,
    images,
    labels,
    hasOwnImages: computed(() => ownImages.images().length > 0),
    open,
    confirm,
  })
}

async function moveToFront(kit: AssetKit, owner: ImageOwner, image: string): Promise<void> {
  try {
    const warning = await makeCover(kit, owner, image)
    if (warning) kit.message.warning(warning)
  } catch (error) {
    kit.message.error(errorMessage(error, `${kit.label}图片排序失败`))
  }
}

/** The images of the record in the editor, as the store holds them, and all that the author does with them. */
export function useAssetImageList(kit: AssetKit, editor: AssetEditor, retouch: RetouchRules) {
  const images = computed(() => (editor.record ? assetImagesOf(editor.record) : []))
  const isGalleryVisible = ref(false)
  const tidying = useTidying(kit, editor)

  watch(
    () => [editor.visible, editor.session],
    () => (isGalleryVisible.value = tidying.visible = false),
  )

  /** Also for an image that only a character's variant holds. */
  async function remove(image: string): Promise<void> {
    const { owner, record } = editor
    if (!owner || !record) return
    const noun = images.value.includes(image) ? `${kit.label}图片` : `${kit.label}形象版本图片`
    await confirmImageRemoval(kit, owner, image, { noun, preface: describeUses(record, [image]) })
  }

  return proxyRefs({
    kit,
    images,
    /** The running and failed image tasks of the record. */
    runs: computed(() => (editor.owner ? imageRunsOf(kit, editor.owner.entityId) : [])),
    hasUnread: computed(
      () => !!editor.owner && kit.store.hasWorkspaceImageUnread(editor.owner.projectId, kit.kind.entityType, editor.id),
    ),
    /** What stands under the image: the looks that it shows, unless it is the cover. */
    captionOf: (image: string, index: number) =>
      (index > 0 && editor.record && looksIn(editor.record, image).join('、')) || captionOf(kit, index),
    isGalleryVisible,
    tidying,
    preview: useImagePreview(kit, editor, () => images.value, retouch),
    ...useImageUploads(kit, editor),
    selectCover: async (image: string) => editor.owner && moveToFront(kit, editor.owner, image),
    remove,
    saveToFile(image: string) {
      const { name, record } = editor
      const look = record && 'characterImages' in record && lookNameOf(record.appearanceVariants, image)
      return saveImageToFile(kit, image, [name, look].filter(Boolean).join('-'))
    },
  })
}

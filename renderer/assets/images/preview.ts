import { createImageTaskKey } from '@shared/assets/task-keys'
import { ruleForMarksIn } from '@shared/images/annotations'
import { resolveAssetImageReferenceInputs } from '@shared/images/reference-inputs'
import type { ImageOwner } from '@shared/images/types'
import { joinLines } from '@shared/visual-style/prompt-text'
import { computed, proxyRefs, ref, shallowRef, watch } from 'vue'
import type { AssetEditor } from '../editor'
import { type AssetKit, isSameOwner } from '../kit'
import { type RedrawRequest, redrawImage } from '../tasks/image-requests'
import { runImageTask, tellImageFailure } from '../tasks/image-task'

/** What the preview showed when a task began. */
export interface PreviewSource {
  owner: ImageOwner
  image: string
  name: string
}

export interface RetouchRules {
  retouchPrompt(instruction: string, source: PreviewSource): string
}

/** Work that turns the previewed image into a further image of its entity. */
export interface PreviewTask extends Omit<RedrawRequest, 'imagePath'> {
  /** Tells the task's key from those of other work. */
  work: string
  label: string
  description: string
  success: string
  /** When the editor has left the entity by then. */
  successElsewhere?: string
  started?: string
}

/** The large view of one image of the edited record. What is started in it goes on when it closes. */
export function useImagePreview(
  kit: AssetKit,
  editor: AssetEditor,
  ownImages: () => readonly string[],
  rules: RetouchRules,
) {
  const { store, message, wording } = kit
  /** Empty while the preview is closed. */
  const image = ref('')
  const list = shallowRef(ownImages)
  const images = computed(() => list.value())
  const instruction = ref('')
  const references = shallowRef<string[]>([])
  /** While set, a finished task leaves the preview where it is: the author is picking shots of a board. */
  const isPinned = ref(false)

  function clearInput(): void {
    instruction.value = ''
    references.value = []
  }

  function moveTo(next: string): void {
    image.value = next
    isPinned.value = false
    clearInput()
  }

  /** `among` is the list to step through, such as a variant's. */
  function open(shown: string, among = ownImages): void {
    list.value = among
    moveTo(shown)
    if (editor.owner) store.clearWorkspaceImageUnread(editor.owner.projectId, kit.kind.entityType, editor.id)
  }

  const close = () => moveTo('')
  watch(() => [editor.visible, editor.session], close, { flush: 'sync' })
  watch(images, (held) => image.value && !held.includes(image.value) && close())

  function step(direction: 1 | -1): void {
    const [held, at] = [images.value, images.value.indexOf(image.value)]
    if (at >= 0 && held.length > 1) moveTo(held.at((at + direction) % held.length) ?? '')
  }

  /** Warns "…，无法<action>" when there is nothing to work on. */
  function source(action: string): PreviewSource | undefined {
    const { owner, record } = editor
    if (owner && record && image.value) return { owner, image: image.value, name: record.name }
    message.warning(`缺少预览图片所属项目、${kit.label}或图片，无法${action}`)
    return undefined
  }

  function handOver(from: PreviewSource, added: string | undefined): void {
    const isFollowing = wording.previewFollowsSourceOnly ? image.value === from.image : image.value !== ''
    if (!added || !isFollowing || isPinned.value || !editor.shows(from.owner)) return
    list.value = ownImages
    image.value = added
  }

  /** Reports by messages, and answers whether the image was stored. */
  async function run(from: PreviewSource, task: PreviewTask): Promise<boolean> {
    const { work, label, description, success, successElsewhere = success, started, ...request } = task
    const { owner } = from
    const entry = {
      owner,
      key: createImageTaskKey(kit.kind, owner.entityId, work),
      label,
      description,
      order: [from.image, request],
      failure: task.failure,
      isStoppable: false,
    }
    // Not before the order is taken: a second click orders nothing.
    const redraw = () => {
      if (started) message.success(started)
      return redrawImage(kit, owner, { ...request, imagePath: from.image })
    }
    try {
      const { addedImages, warning } = await runImageTask(kit, entry, redraw, (stored) => stored.warning)
      handOver(from, addedImages[0])
      if (warning) message.warning(warning)
      else message.success(editor.shows(owner) ? success : successElsewhere)
      return true
    } catch (error) {
      tellImageFailure(kit, error, task.failure)
      return false
    }
  }

  async function retouch(): Promise<void> {
    const from = source('修图')
    const wish = instruction.value.trim()
    if (!from) return
    if (!wish) return void message.warning('请先输入修图意见')
    const isStored = await run(from, {
      ...wording.retouch,
      work: 'edit',
      description: `正在按意见修改 ${from.name} 的${kit.label}图片`,
      prompt: joinLines([rules.retouchPrompt(wish, from), ruleForMarksIn(wish)]),
      referenceImageDataUrls: resolveAssetImageReferenceInputs({
        mode: 'reference-edit',
        references: references.value,
      }),
    })
    // A wish that was typed meanwhile is the next retouch.
    if (isStored && isSameOwner(editor.owner, from.owner) && instruction.value.trim() === wish) clearInput()
  }

  return proxyRefs({ image, images, instruction, references, isPinned, open, close, step, source, run, retouch })
}

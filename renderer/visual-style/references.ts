// Reference pictures: picked files wait in a queue, and each is cropped and saved in turn.
import { useConfirm } from '@renderer/design/confirm'
import { pickImageFiles, readImageFileAsDataUrl } from '@renderer/images/read-image-file'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { errorMessage, uniqueId, uniqueTrimmedList } from '@shared/values'
import { servesScope } from '@shared/visual-style/references'
import {
  CUSTOM_VISUAL_STYLE_PRESET_ID,
  type VisualStyleReference,
  type VisualStyleReferenceRole,
  type VisualStyleScope,
} from '@shared/visual-style/types'
import { useMessage } from 'naive-ui'
import { computed, proxyRefs, ref, shallowRef } from 'vue'
import { NO_PROJECT, ROLE_LABELS } from './wording'

const MAX_OPPOSITE_MARGINS = 95

/** In percent of the picture's width and height. */
export type CropMargins = Record<'left' | 'top' | 'right' | 'bottom', number>

export interface PendingReference {
  projectId: string
  fileName: string
  dataUrl: string
  width: number
  height: number
}

export function cropInPixels({ width, height }: PendingReference, { left, top, right, bottom }: CropMargins) {
  const share = (length: number, percent: number) => Math.round((length * percent) / 100)
  return {
    x: share(width, left),
    y: share(height, top),
    width: Math.max(1, share(width, 100 - left - right)),
    height: Math.max(1, share(height, 100 - top - bottom)),
  }
}

async function readPicture(file: File, projectId: string): Promise<PendingReference> {
  const image = Object.assign(new Image(), { src: await readImageFileAsDataUrl(file) })
  await image.decode().catch(() => Promise.reject(new Error('图片尺寸读取失败')))
  return { projectId, fileName: file.name, dataUrl: image.src, width: image.naturalWidth, height: image.naturalHeight }
}

export function useStyleReferences(scope: () => VisualStyleScope) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const queue = shallowRef<File[]>([])
  const pending = shallowRef<PendingReference>()
  const isUploading = ref(false)

  /** An analysis reads the references of every role, so a custom style shows them all. */
  const references = computed(() => {
    const { references = [], presetId } = store.visualStyleProfile ?? {}
    return references.filter(
      (reference) => presetId === CUSTOM_VISUAL_STYLE_PRESET_ID || servesScope(reference, scope()),
    )
  })

  const changeReferences = (
    projectId: string,
    change: (references: VisualStyleReference[]) => VisualStyleReference[],
  ) =>
    store.updateVisualStyleProfileInProject(projectId, (profile) => ({
      ...profile,
      references: change(profile.references),
    }))

  async function openNextPending(projectId: string): Promise<void> {
    const [file, ...rest] = queue.value
    queue.value = rest
    try {
      pending.value = file && (await readPicture(file, projectId))
    } catch (error) {
      message.error(errorMessage(error, '图片读取失败'))
      await openNextPending(projectId)
    }
  }

  async function openUpload(): Promise<void> {
    const projectId = store.selectedProjectId
    if (!projectId) return void message.warning(NO_PROJECT)
    queue.value = await pickImageFiles()
    await openNextPending(projectId)
  }

  function cancelUpload(): void {
    queue.value = []
    pending.value = undefined
  }

  async function savePendingReference(margins: CropMargins, role: VisualStyleReferenceRole): Promise<void> {
    const picture = pending.value
    if (!picture || isUploading.value) return
    if (Math.max(margins.left + margins.right, margins.top + margins.bottom) >= MAX_OPPOSITE_MARGINS) {
      return void message.warning('裁剪范围过小，请减少裁剪边距')
    }
    const { projectId, dataUrl } = picture
    const id = uniqueId('style-reference')
    isUploading.value = true
    try {
      const saved = await platformApi.saveVisualStyleReferenceImage({
        dataUrl,
        projectId,
        referenceId: id,
        crop: cropInPixels(picture, margins),
      })
      if (!saved.success) throw new Error(saved.error)
      const reference = {
        id,
        sourcePath: saved.sourcePath,
        cleanPath: saved.cleanPath,
        role,
        enabled: true,
        crop: saved.crop,
      }
      if (!changeReferences(projectId, (held) => [...held, reference]))
        throw new Error('项目或其视觉风格已不存在，参考图未加入')
      message.success(`已保存 ${ROLE_LABELS[scope()]}风格参考图`)
      await openNextPending(projectId)
    } catch (error) {
      message.error(errorMessage(error, '参考图保存失败'))
    } finally {
      isUploading.value = false
    }
  }

  function toggleReference(id: string, enabled: boolean): void {
    changeReferences(store.selectedProjectId, (held) =>
      held.map((entry) => (entry.id === id ? { ...entry, enabled } : entry)),
    )
  }

  async function removeReference({ id, sourcePath, cleanPath }: VisualStyleReference): Promise<void> {
    const projectId = store.selectedProjectId
    const content = '将从视觉档案和本地项目资源中删除这张参考图。'
    if (!(await confirm({ title: '删除风格参考图', content, positiveText: '删除', danger: true }))) return
    const paths = uniqueTrimmedList([sourcePath, cleanPath])
    const deleted = await platformApi.deleteVisualStyleReferenceImages({ projectId, referenceId: id, paths })
    if (!deleted.success) return void message.error(deleted.error || '参考图删除失败')
    changeReferences(projectId, (held) => held.filter((entry) => entry.id !== id))
    message.success('参考图已删除')
  }

  return proxyRefs({
    references,
    queue,
    pending,
    isUploading,
    openUpload,
    cancelUpload,
    savePendingReference,
    toggleReference,
    removeReference,
  })
}

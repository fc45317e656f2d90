import { imageFilesOf, readImageFileAsDataUrl } from '@renderer/images/read-image-file'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { computed, shallowRef } from 'vue'
import type { AssetEditor } from '../editor'
import { type Failure, failuresByReason } from '../failures'
import { type AssetKit, isSameOwner } from '../kit'
import { storeImage } from './storing'

export const STORABLE_IMAGES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']
const OTHER_FORMAT = '只能保存 PNG、JPEG、WebP 和静态 GIF 图片'
/** The host's answers that are no words for an author. */
const REASONS = new Map([
  ['GENERATED_IMAGE_FORMAT_INVALID', OTHER_FORMAT],
  ['GENERATED_IMAGE_ANIMATION_UNSUPPORTED', '动图不能保存，请换成静态图片'],
  ['GENERATED_IMAGE_TOO_LARGE', '图片过大'],
  ['Input image exceeds pixel limit', '图片尺寸过大，请缩小到 4000 万像素以内'],
])
const isFromDecoder = (reason: string) => /^(?:Input |vips)/i.test(reason)
const reasonOf = (reason: string) => REASONS.get(reason) ?? (isFromDecoder(reason) ? '图片已损坏，无法读取' : reason)

interface Upload {
  key: symbol
  owner: ImageOwner
  file: File
  /** Only while it is this file's turn. It never enters a form or the store. */
  preview?: string
}

export function useImageUploads(kit: AssetKit, editor: AssetEditor) {
  const { label, message } = kit
  const queue = createKeyedSerialQueue()
  const uploads = shallowRef<readonly Upload[]>([])

  function forget(ended: readonly Upload[]): void {
    uploads.value = uploads.value.filter((held) => !ended.some(({ key }) => key === held.key))
  }

  async function storeFile({ key, owner, file }: Upload) {
    if (!STORABLE_IMAGES.includes(file.type)) throw new Error(OTHER_FORMAT)
    const dataUrl = await readImageFileAsDataUrl(file)
    uploads.value = uploads.value.map((held) => (held.key === key ? { ...held, preview: dataUrl } : held))
    return storeImage(kit, owner, { dataUrl }, { failure: `上传 ${file.name || '图片'} 失败`, markUnread: false })
  }

  /** In the order chosen, since the first may become the cover. */
  async function storeSet(set: readonly Upload[]): Promise<void> {
    await kit.ensureSaved()
    const failures: Failure[] = []
    let addedCount = 0
    let warning: string | undefined
    for (const upload of set) {
      try {
        const stored = await storeFile(upload)
        warning = stored.warning ?? warning
        addedCount += stored.addedImages.length
      } catch (error) {
        const reason = errorMessage(error)
        failures.push({ name: upload.file.name, error: reasonOf(reason) })
        console.warn(`[workspace-image-upload] ${kit.kind.kind} image failed:`, reason)
      }
      forget([upload])
    }
    const failed = failures.length
    const known = set.length - addedCount
    if (failed > 0) {
      const again = failuresByReason(failures).map(({ names, reason }) => `${names}（${reason}）`)
      const counts = `${set.length - failed} 张${label}图片已保存，${failed} 张上传失败`
      message.warning(`${counts}，请重新选择：${again.join('；')}`, { duration: 8000 })
    }
    if (warning) message.warning(warning)
    else if (failed === 0)
      message.success(`已上传 ${set.length} 张${label}图片${known > 0 ? `，其中 ${known} 张是重复的` : ''}`)
  }

  /** The files go to the record that the editor shows now, after those that were chosen earlier. */
  async function upload(chosen: readonly File[]): Promise<void> {
    if (chosen.length === 0) return
    const files = imageFilesOf(chosen)
    if (!files[0]) return void message.warning(kit.wording.noImageFiles)
    const owner = await editor.ensureRecordForUpload(files[0].name)
    if (!owner) return
    const set = files.map((file) => ({ key: Symbol(), owner, file }))
    uploads.value = [...uploads.value, ...set]
    await queue
      .run('', () => storeSet(set))
      .catch((error) => message.error(errorMessage(error, `${label}图片上传失败`)))
    forget(set)
  }

  return { upload, uploads: computed(() => uploads.value.filter(({ owner }) => isSameOwner(owner, editor.owner))) }
}

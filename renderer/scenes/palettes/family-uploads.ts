import type { AssetKit } from '@renderer/assets/kit'
import { imageFilesOf, readImageFileAsDataUrl } from '@renderer/images/read-image-file'
import { errorMessage, uniqueBy } from '@shared/values'
import { ref, shallowReactive } from 'vue'

export const MAX_PALETTE_SOURCES = 10
const MAX_UPLOAD_BYTES = 10 * 1024 * 1024

interface FamilyPaletteUpload {
  id: string
  name: string
  dataUrl: string
}

async function readFamilyPaletteUpload(file: File): Promise<FamilyPaletteUpload> {
  const { name, size, lastModified } = file
  const dataUrl = await readImageFileAsDataUrl(file).catch((cause) => {
    throw new Error(`无法读取参考图：${name}`, { cause })
  })
  if (!dataUrl.startsWith('data:image/')) throw new Error(`参考图格式无效：${name}`)
  return { id: `${name}:${size}:${lastModified}`, name, dataUrl }
}

/** Pictures from this machine that a family's palette is to be taken from. They are never stored. */
export function useFamilyPaletteUploads({ message }: Pick<AssetKit, 'message'>) {
  const byFamily = shallowReactive(new Map<string, FamilyPaletteUpload[]>())
  const isReading = ref(false)
  const of = (familyId: string) => byFamily.get(familyId) ?? []

  async function add(familyId: string, files: readonly File[]): Promise<void> {
    if (files.length === 0 || isReading.value) return
    const room = MAX_PALETTE_SOURCES - of(familyId).length
    if (room <= 0) return void message.warning('每次最多上传 10 张族组色卡参考图')
    const fitting = files.filter(({ size }) => size <= MAX_UPLOAD_BYTES)
    const oversized = files.length - fitting.length
    const candidates = imageFilesOf(fitting).slice(0, room)
    if (candidates.length === 0)
      return void message.warning(oversized ? '单张参考图不能超过 10MB' : '请选择有效图片文件')
    isReading.value = true
    try {
      const read = await Promise.all(candidates.map(readFamilyPaletteUpload))
      const held = of(familyId)
      const all = uniqueBy([...held, ...read], ({ id }) => id)
      byFamily.set(familyId, all)
      if (oversized) message.warning(`已跳过 ${oversized} 张超过 10MB 的图片`)
      if (all.length > held.length) message.success(`已加入 ${all.length - held.length} 张族组色卡参考图`)
    } catch (error) {
      message.error(errorMessage(error, '参考图读取失败'))
    } finally {
      isReading.value = false
    }
  }

  function remove(familyId: string, index: number): void {
    byFamily.set(familyId, of(familyId).toSpliced(index, 1))
  }

  return { isReading, of, add, remove }
}

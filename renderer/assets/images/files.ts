// Images that leave the studio as files.

import { platformApi } from '@renderer/platform/api'
import { resolveAssetImage } from '@renderer/store/images/asset-image-cache'
import { assetImagesOf } from '@shared/assets/kinds'
import { recordNames } from '@shared/assets/record-names'
import { errorMessage } from '@shared/values'
import { withFailures } from '../failures'
import type { AssetKit } from '../kit'

const sanitizeFileName = (name: string, fallback: string) => name.trim().replace(/[\\/:*?"<>|]|\s+/g, '_') || fallback

export async function saveImageToFile({ label, message }: AssetKit, image: string, name: string): Promise<void> {
  if (!(await resolveAssetImage(image))) return void message.warning(`当前没有可保存的${label}图片`)
  try {
    const defaultFileName = `${sanitizeFileName(name, label)}-${label}图-${Date.now()}.png`
    const answer = await platformApi.saveCoverImage({ dataUrl: image, defaultFileName, title: `保存${label}图片` })
    if (answer.canceled) return
    if (answer.success) message.success(`${label}图片已保存到：${answer.filePath}`)
    else message.error(answer.error || '保存失败')
  } catch (error) {
    message.error(errorMessage(error, `${label}图片保存失败`))
  }
}

export async function exportAllImages(kit: AssetKit): Promise<void> {
  const { label, message } = kit
  const names = recordNames(kit.records(), kit.store)
  const images = kit
    .records()
    .flatMap((record) => assetImagesOf(record).map((image) => ({ name: names.get(record.id) || label, image })))
  if (images.length === 0) return void message.warning(`当前没有可导出的${label}图片`)
  try {
    const answer = await platformApi.exportImages({ title: `导出全部${label}图片`, fallbackName: label, images })
    if (answer.canceled) return
    if (!answer.success) throw new Error(answer.error)
    const exported = `已导出 ${answer.exportedCount} 张${label}图片`
    if (answer.failedCount > 0)
      message.warning(withFailures(`${exported}，${answer.failedCount} 张失败`, answer.failures), { duration: 8000 })
    else message.success(`${exported}到：${answer.directoryPath}`)
  } catch (error) {
    message.error(errorMessage(error, `${label}图片导出失败`))
  }
}

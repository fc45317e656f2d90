import { pickFiles } from '@renderer/design/pick-files'
import { erasePlace } from '@shared/media/photo-place'

export const imageFilesOf = (files: Iterable<File>) => [...files].filter(({ type }) => type.startsWith('image/'))

async function withoutPlace(file: Blob): Promise<Blob> {
  if (file.type !== 'image/jpeg') return file
  const photo = new Uint8Array(await file.arrayBuffer())
  erasePlace(photo)
  return new Blob([photo], { type: file.type })
}

export async function readImageFileAsDataUrl(file: Blob, failure = '图片读取失败'): Promise<string> {
  // Of one that cannot be read, the reader below tells why.
  const image = await withoutPlace(file).catch(() => file)
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onloadend = () => {
      if (typeof reader.result === 'string' && reader.result) resolve(reader.result)
      else reject(new Error(reader.error?.message || failure))
    }
    reader.readAsDataURL(image)
  })
}

export const pickImageFiles = (accept = 'image/*') => pickFiles({ accept, multiple: true })

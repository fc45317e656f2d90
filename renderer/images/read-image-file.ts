import { pickFiles } from '@renderer/design/pick-files'

export const imageFilesOf = (files: Iterable<File>) => [...files].filter(({ type }) => type.startsWith('image/'))

export function readImageFileAsDataUrl(file: Blob, failure = '图片读取失败'): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onloadend = () => {
      if (typeof reader.result === 'string' && reader.result) resolve(reader.result)
      else reject(new Error(reader.error?.message || failure))
    }
    reader.readAsDataURL(file)
  })
}

export const pickImageFiles = ({ multiple = true, accept = 'image/*' } = {}) => pickFiles({ accept, multiple })

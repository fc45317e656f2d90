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

/** For the host, which takes bytes: in a browser, a stored picture is shown by its address. */
export async function readShownImageAsDataUrl(source: string): Promise<string | undefined> {
  if (source.startsWith('data:image/')) return source
  const answer = source.startsWith('/api/') ? await fetch(source) : undefined
  return answer?.ok ? readImageFileAsDataUrl(await answer.blob()) : undefined
}

export const pickImageFiles = ({ multiple = true, accept = 'image/*' } = {}) => pickFiles({ accept, multiple })

export const imageFilesOf = (files: Iterable<File>) => [...files].filter(({ type }) => type.startsWith('image/'))

export function readImageFileAsDataUrl(file: File, failure = '图片读取失败'): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onloadend = () => {
      if (typeof reader.result === 'string' && reader.result) resolve(reader.result)
      else reject(new Error(reader.error?.message || failure))
    }
    reader.readAsDataURL(file)
  })
}

/** Opens the file chooser. A closed one answers no files. */
export function pickImageFiles({ multiple = true } = {}): Promise<File[]> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept: 'image/*', multiple })
    for (const ending of ['change', 'cancel']) input.addEventListener(ending, () => resolve([...(input.files ?? [])]))
    input.click()
  })
}

/** Opens the file chooser. A closed one answers no files. */
export function pickFiles({ accept = '', multiple = false } = {}): Promise<File[]> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple })
    for (const ending of ['change', 'cancel']) input.addEventListener(ending, () => resolve([...(input.files ?? [])]))
    input.click()
  })
}

import { errorMessage } from '@shared/values'

interface DocumentElement {
  type: string
  value?: string
  children?: DocumentElement[]
}

function textOf({ type, value = '', children = [] }: DocumentElement): string {
  if (type === 'text') return value
  if (type === 'tab') return '\t'
  if (type === 'break') return '\n'
  return children.map(textOf).join('') + (type === 'paragraph' ? '\n' : '')
}

/** One line per paragraph. The library's own raw text drops manual line breaks, which glues headings to their text. */
export async function extractDocxText(buffer: Buffer): Promise<string> {
  const { default: mammoth } = await import('mammoth')
  let text = ''
  function transformDocument(document: DocumentElement): DocumentElement {
    text = textOf(document)
    return { ...document, children: [] }
  }
  await mammoth.convertToHtml({ buffer }, { transformDocument }).catch((error) => {
    throw new Error(`DOCX 文件无法打开：${errorMessage(error)}`)
  })
  return text
}

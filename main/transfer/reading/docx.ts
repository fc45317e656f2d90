import { errorMessage } from '@shared/values'

interface DocumentElement {
  type: string
  value?: string
  styleName?: string | null
  children?: DocumentElement[]
}

/** A generated table of contents repeats every heading, and its last entry would take the preface as its text. */
const CONTENTS_STYLE = /^(?:toc|contents|目录) ?\d$/i

function textOf({ type, value = '', styleName, children = [] }: DocumentElement): string {
  if (type === 'paragraph' && CONTENTS_STYLE.test(styleName ?? '')) return ''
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

const NAMED_DOCUMENTS = 3

/** 正文/第1章.xhtml, which the list of an EPUB writes in escapes. */
function readableName(href: string): string {
  try {
    return decodeURIComponent(href.replace(/#.*/s, ''))
  } catch {
    return href
  }
}

/** What an import has to leave out, for the author; empty when nothing is missing. */
export function describeLostDocuments(hrefs: readonly string[] = []): string {
  if (hrefs.length === 0) return ''
  const names = hrefs.slice(0, NAMED_DOCUMENTS).map(readableName).join('、')
  const more = hrefs.length > NAMED_DOCUMENTS ? ' 等' : ''
  return `有 ${hrefs.length} 个文档缺失或已损坏，其中的内容不会导入：${names}${more}`
}

import { lines, textOf } from '@shared/ai/prompt-layout'
import { cutText, recordList, type UnknownRecord } from '@shared/values'

/** A model that took a cut text for the whole would propose it back without its end. */
export const CUT_MARK = '…（后略）'

/** Copies of the first records, with the named texts cut. */
export function takeRecords(list: unknown, count: number, limits: Record<string, number>): UnknownRecord[] {
  return recordList(list)
    .slice(0, count)
    .map((record) => {
      const copy = { ...record }
      for (const [name, max] of Object.entries(limits)) {
        if (name in copy) copy[name] = cutText(textOf(copy[name]), max, CUT_MARK)
      }
      return copy
    })
}

export function formatKnowledgeDocuments(documents: unknown): string {
  const entries = recordList(documents)
    .slice(0, 12)
    .map((document, index) => {
      const content = textOf(document.content)
      const title = (textOf(document.title) || `知识条目${index + 1}`).slice(0, 40)
      const source = textOf(document.sourceLabel).slice(0, 36)
      const body = lines(textOf(document.summary) || content.slice(0, 300), content.slice(0, 700))
      return `${title}${source && ` / ${source}`}：${body.slice(0, 900)}`
    })
  return entries.join('\n')
}

/** An edit as a model describes it, in plain text. */
export interface ChapterEditRequest {
  operation: string
  content: string
  search?: string
  /** Scripts only; it goes before `search`. */
  target?: string
  targetType?: string
  position?: string
  /** A replacement is made at all places that have the quotation, not at a single one. */
  isEverywhere?: boolean
  /** Names that have the quotation as a part. They stay: 林晚 changes, and 林晚晴 is somebody else. */
  longerNames?: readonly string[]
}

export interface EditedBody {
  /** Editor HTML. */
  newContent: string
  preview: string
}

export const quoted = (text: string, length: number) => `"${text.slice(0, length)}..."`

/** A guess between them would change a place that nobody meant. */
export function ambiguousQuote(quote: string, count: number, { operation }: ChapterEditRequest): Error {
  const all = operation === 'replace' ? '；要全部修改，把 replace_all 设为 true' : ''
  return new Error(
    `“${quote.slice(0, 30)}”在正文里有 ${count} 处，本次没有修改。只改其中一处，请连同前后的文字一起引用${all}。`,
  )
}

/** The manuscript has one paragraph for each line, and no gaps between them. */
export const linesOf = (text: string): string[] => text.split(/\r\n?|\n/).filter((line) => line.trim())

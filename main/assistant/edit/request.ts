/** An edit as a model describes it, in plain text. */
export interface ChapterEditRequest {
  operation: string
  content: string
  search?: string
  /** Scripts only; it goes before `search`. */
  target?: string
  targetType?: string
  position?: string
}

export interface EditedBody {
  /** Editor HTML. */
  newContent: string
  preview: string
}

export interface TextRange {
  start: number
  end: number
}

export const quoted = (text: string, length: number) => `"${text.slice(0, length)}..."`

/** The manuscript has one paragraph for each line, and no gaps between them. */
export const linesOf = (text: string): string[] => text.split(/\r\n?|\n/).filter((line) => line.trim())

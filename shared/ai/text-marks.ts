// Between two marks a model hands over what goes into the manuscript, apart from what it says about it.

import { SCRIPT_OF_AUTHOR } from './prompt-layout'

const START = '<正文>'
const END = '</正文>'

/** The last word of a request whose whole answer is a manuscript. */
export const ASK_FOR_MARKED_TEXT = `先另起一行写 ${START}，从第一句写到最后一句，全部写完后再另起一行写 ${END}。两个标记各写一次，标记之外的话不会进入正文。引号照作者的用法；${SCRIPT_OF_AUTHOR}。`

/** For a conversation, where only some answers hold a text. */
export const ASK_TO_MARK_TEXTS = `凡是作者可以直接放进正文的文字（续写、改写、润色、示例段落），都写在 ${START} 和 ${END} 之间，两个标记各占一行；给出几个版本时，每个版本各用一对。说明、理由、建议和提问一律写在标记之外。只是分析或回答问题时不用标记。引号照作者的用法；${SCRIPT_OF_AUTHOR}。`

/** For a text that the studio itself puts into a conversation. */
export const withTextMarks = (text: string): string => `${START}\n${text}\n${END}`

const MARKS = /<(\/?)\s*正文[^<>\n]{0,20}>/
/** In bold, in a quotation, escaped or in full-width brackets. A slash proves it in any brackets. */
const LIKE_MARKS =
  /(?:^[ \t#>]+)?[*_`]{0,3}(?:\\?(?:[<＜〈]|&lt;)\s*([/\\／]?)\s*正文([^<>＜＞〈〉&\\\n]{0,20})\\?(?:[>＞〉]|&gt;)|[【[《]\s*([/／])\s*正文\s*[】\]》])[*_`]{0,3}/gm
const ENDS = /^\s*(?:\/|结束|完)/
/** Around all of a reply. Within a story, words in such brackets may be a button. */
const OTHER_NAMES =
  /^[ \t]*<(剧本|初稿|改写|续写|润色|(?:改写|修改|润色)后|text|content|chapter|output|answer)>[ \t]*\n([\s\S]*?)\n[ \t]*<\/\1>/gm

/** The reply with the marks as they were asked for. */
function inOwnMarks(reply: string): string {
  const text = reply.replace(LIKE_MARKS, (_mark, slash: string, label = '', bracketed = '') =>
    slash || bracketed || ENDS.test(label) ? END : START,
  )
  return MARKS.test(text) ? text : text.replace(OTHER_NAMES, `${START}\n$2\n${END}`)
}

/** Between two marks that the model only speaks of. */
const MENTION = /^[\s和与及、，,]*$/
/** How a mark ends that is still being written. */
const BEGUN_MARK = /<(?:\/|\/?正文?[^<>\n]{0,20})?$/

export interface MarkedText {
  /** More than one where several versions were asked for. */
  texts: string[]
  around: string[]
  /** Whether both ends of each are marked, so that nobody has to guess where they are. */
  isWhole: boolean
}

/** Nothing for a reply that marks no text. A mark may be missing at either end. */
export function findMarkedText(reply: string): MarkedText | undefined {
  const parts = inOwnMarks(reply).split(MARKS)
  const texts: string[] = []
  const around: string[] = []
  let isWhole = true
  for (let at = 0; at < parts.length; at += 2) {
    const [text = '', before, after] = [parts[at], parts[at - 1], parts[at + 1]]
    if (before !== '' && after !== '/') {
      around.push(text)
      continue
    }
    isWhole &&= (before === '' && after !== undefined) || text.trim() === ''
    // A model that was cut and goes on may begin with the mark once more.
    if (before === '' && parts[at - 3] === '') texts.push((texts.pop() ?? '') + text)
    else texts.push(text)
  }
  const told = texts.filter((text) => !MENTION.test(text)).map((text) => text.replace(/^[ \t]*\r?\n|\r?\n[ \t]*$/g, ''))
  return told.length > 0 ? { texts: told, around, isWhole } : undefined
}

/** What continues a reply that was cut, without a mark that stands in it already. */
export const withoutRepeatedMark = (before: string, continuation: string): string =>
  MARKS.test(before) ? continuation.replace(/^\s*<正文[^<>\n]{0,20}>[ \t]*\r?\n?/, '') : continuation

/** The reply as a reader sees it, who doesn't know of the marks: what they enclose stands by itself. */
export function withoutTextMarks(reply: string, between = '\n\n'): string {
  const text = inOwnMarks(reply.replace(BEGUN_MARK, ''))
  return MARKS.test(text) ? text.replace(/\s*<\/?\s*正文[^<>\n]{0,20}>\s*/g, between).trim() : text
}

/** What there is of a manuscript that is still being written, or was broken off. */
export function manuscriptSoFar(reply: string): string {
  const text = reply.replace(BEGUN_MARK, '')
  return findMarkedText(text)?.texts.join('\n\n') ?? withoutTextMarks(text)
}

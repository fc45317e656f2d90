// A few words may stand where a text belongs: 同上, （其余略）, （由于篇幅所限，以上为前半部分，请回复“继续”）.
import { isStandIn } from '../stand-ins/texts'
import { toSimplified } from '../text/script'
import { isRecord, type UnknownRecord } from '../values'

/** Of words for a part of a text and for its absence: 此处省略一万字 is a joke, and 天色同上 a story's. */
const WORDS =
  /^[以其余他剩此本各全部所有的均都为与和同及至到第前中后上下续间处面半未无作修改动保持不变一致相接原样文稿章节集回场幕段落次分内容情剧正景对白台词话镜头视频编号故不再重复省从略、，,\d二三四五六七八九十百~～–—-]+$/
const ABSENT = /(?:同[上前第].*|[同与和接]原[文稿].*|略|不变|原样|[未无]作?[修改][改动])$/
/** Of a text, and not of a picture: 镜头不变, 场景同上. */
const OF_TEXT = /略|^(?:[同以全前后下]|接原|其[余他]|剩余|余下|此[处后]|中间|未改|原文|第|本)/

/** Said to the one who asked, and only at the end. */
const NO_ROOM =
  /(?:篇幅|字数|长度|输出)[^，。]{0,6}(?:限|原因)|(?:回复|输入|发送)[^，。]{0,2}继续|以上[^，。]{0,8}(?:前半|上半|第一)部分/g
/** One such word proves it there, unless the next chapter is offered. Elsewhere it takes two. */
const NOTE = /^[（(【[](?!.*下一?[章集]).*[）)】\]]$/

const LONGEST = 80

const EDGES = /^[\s…⋯.—*#>（(【[-]+|[\s。.…⋯—*）)】\]-]+$/g

/** Whether a line says only that some of the text is to be read elsewhere. */
export function isLeftOut(line: string): boolean {
  if (line.length > LONGEST) return false
  const words = toSimplified(line.trim()).replace(EDGES, '').replace(/\s/g, '')
  return [WORDS, ABSENT, OF_TEXT].every((form) => form.test(words))
}

/** （以下省略）. What is only said to be unchanged, or as above, may be told of a light, or of what a model did. */
export const isOmitted = (line: string): boolean => /略/.test(line) && isLeftOut(line)

/** Whether it says that the text before it isn't whole, for want of room. */
export function isBrokenOff(lastLine: string): boolean {
  if (lastLine.length > LONGEST) return false
  const words = toSimplified(lastLine.trim()).replace(/[\s“”"「」]/g, '')
  return (words.match(NO_ROOM)?.length ?? 0) >= (NOTE.test(words) ? 1 : 2)
}

/** Whether nothing stands there but 同上, （其余略） or ……, or what the studio itself writes until somebody does. */
export const tellsNothing = (text: string): boolean =>
  isStandIn(text) ||
  text.split('\n').every((line) => isLeftOut(line) || isBrokenOff(line) || !/[\p{L}\p{N}]/u.test(line))

/** An answer without the texts in which nothing stands, however deep. */
export function withoutLeftOut(answer: UnknownRecord): UnknownRecord
export function withoutLeftOut(value: unknown): unknown
export function withoutLeftOut(value: unknown): unknown {
  const isTold = (part: unknown) => typeof part !== 'string' || !tellsNothing(part)
  if (Array.isArray(value)) return value.filter(isTold).map((part: unknown) => withoutLeftOut(part))
  if (!isRecord(value)) return value
  const told = Object.entries(value).filter(([, part]) => isTold(part))
  return Object.fromEntries(told.map(([name, part]) => [name, withoutLeftOut(part)]))
}

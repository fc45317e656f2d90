// A few words may stand where a text belongs: 同上, （其余略）, （由于篇幅所限，以上为前半部分，请回复“继续”）.
import { toSimplified } from '../text/script'

/** Which part isn't there. Nothing else stands in such a line: 此处省略一万字 is a joke, and 天色同上 a story's. */
const PART =
  '(?:以[上下]|[前中后下]文?|后[续面]|其[余他它]|剩余|余下|此[处后]|中间|未改动?|原文|各|全部|所有|本|的|均|都|与|和|及|至|到|[-–—~～、]|第|[\\d一二三四五六七八九十百]|[章节集回场幕段条](?:次|落)?|部分|内容|情节|剧情|正文|场景|镜头|片段|视频|分镜|编号|节点)'
const ABSENT =
  '(?:同[上前]文?|同原[文稿]|[与和]原[文稿](?:一致|相同)|接原文|省略|从略|略|保持不变|保持原样|不变|原样|[未无]作?(?:修改|改动))'
const LEFT_OUT = new RegExp(`^(?:${PART})*${ABSENT}(?:[，,]?(?:${PART})*${ABSENT})*$`)
/** Of a text, and not of a picture: 镜头不变, 场景同上. */
const OF_TEXT = /略|^(?:同|接原文|以[上下]|[前后下]文|后[续面]|其[余他它]|剩余|余下|此[处后]|中间|未改|原文|第|本)/

/** Said to the one who asked, and only at the end. */
const NO_ROOM =
  /^[（(【[].*(?:(?:篇幅|字数|长度|输出)[^，。]{0,6}(?:限|原因)|(?:回复|输入|发送)[^，。]{0,2}继续|以上[^，。]{0,8}(?:前半|上半|第一)部分).*[）)】\]]$/

const LONGEST = 80

const EDGES = /^[\s…⋯.—*#>（(【[-]+|[\s。.…⋯—*）)】\]-]+$/g

/** Whether a line says only that some of the text is to be read elsewhere. */
export function isLeftOut(line: string): boolean {
  if (line.length > LONGEST) return false
  const words = toSimplified(line.trim()).replace(EDGES, '').replace(/\s/g, '')
  return LEFT_OUT.test(words) && OF_TEXT.test(words)
}

/** Whether nothing stands there but 同上, （其余略） or ……. */
export const tellsNothing = (text: string): boolean =>
  text.split('\n').every((line) => isLeftOut(line) || !/[\p{L}\p{N}]/u.test(line))

/** （以下省略）. What is only said to be unchanged, or as above, may be told of a light, or of what a model did. */
export const isOmitted = (line: string): boolean => /略/.test(line) && isLeftOut(line)

/** Whether it says that the text before it isn't whole, for want of room. */
export const isBrokenOff = (lastLine: string): boolean =>
  lastLine.length <= LONGEST && NO_ROOM.test(toSimplified(lastLine.trim()).replace(/[\s“”"「」]/g, ''))

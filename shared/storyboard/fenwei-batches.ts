// Atmosphere storyboards: segments 001, 002 …, which may also ask for a further batch in words.
import {
  BOLD,
  type CompleteDocumentInspection,
  coversAll,
  declaresLastBatch,
  indexHeading,
  linePattern,
  numberingErrors,
  numbersOf,
  readBatchMarkers,
  readIndexNumbers,
  textBeforeUnit,
  textFromUnit,
  UNIT_NUMBER,
  WORD_CHARACTER,
} from './batch-reading'

export interface FenweiBatchInspection {
  /** The text without its markers. */
  content: string
  controlStatus?: 'continue' | 'complete'
  nextSegmentNumber?: number
  totalSegmentCount?: number
  /** In document order, repeats kept. */
  segmentNumbers: number[]
  indexedSegmentNumbers: number[]
  requestsContinuation: boolean
  hasZeroSoundCoverage: boolean
  hasFinalBatchDeclaration: boolean
}

const SEGMENT_FIELD = linePattern(String.raw`(?:[-*] )?(?:\*\*)?片段编号(?:\*\*)? [：:] (?:片段 )?P?${UNIT_NUMBER}`)
const SEGMENT_HEADING = linePattern(`#{2,6} 片段(?:编号)? P?${UNIT_NUMBER}`)
const INDEX_HEADING = indexHeading('片段|分镜')
const INDEX_ENTRY = linePattern(
  String.raw`(?:[-*|]|\d{1,3}[.、)）]) ${BOLD}(?:片段 P?(?=\d)|P(?=\d)|(?=\d+ ${BOLD}(?:[：:|]|$)))${UNIT_NUMBER}(?! [-–—~至到] (?:片段)?P?\d)`,
)

// In "下一批（第2批，共4个）从片段005开始" only the last number is a segment's. 下一批货走3号码头 announces none.
const NEXT_IN_WORDS = new RegExp(
  String.raw`^[^\w\u4e00-\u9fff\n]*(?:(?:本批|本次|以上|当前|已|请?(?:回复|输入|发送)[“”「」]*继续[“”「」]*)[^：:“”「」\n]*)?` +
    String.raw`(?:下一批|后续批次|待续批|剩余片段范围)[*】 ]*(?:[：:（(]|(?=\d)|片段|将?(?:从|自|为|是|继续|交付|输出|生成))` +
    String.raw`.*?(?<!\d)${UNIT_NUMBER}(?![^\S\n]*(?!开始|继续|[续起至到及和])${WORD_CHARACTER})`,
  'im',
)
const NOTHING_LEFT = /剩余片段范围\s*[：:]\s*(?:无|0(?!\d))/
const ALL_SOUND_COVERED = [
  /未覆盖(?:的?声音)?(?:条数|数量?)?\s*(?:[：:为是]\s*)*(?:0(?!\d)|零|无(?!声)|没有)/,
  /所有声音(?:内容)?均?(?:已经?)?(?:逐字)?覆盖.{0,80}(?:无遗漏|通过)/,
]

export const fenweiSegmentId = (number: number) => String(number).padStart(3, '0')

export const extractFenweiIndexNumbers = (text: string) => readIndexNumbers(text, INDEX_HEADING, INDEX_ENTRY)

/** A document has its numbers in fields, or in headings alone. */
const segmentPattern = (text: string) => (numbersOf(text, SEGMENT_FIELD).length ? SEGMENT_FIELD : SEGMENT_HEADING)

export const extractFenweiSegmentNumbers = (text: string): number[] => numbersOf(text, segmentPattern(text))
export const fenweiContentFrom = (text: string, number: number) => textFromUnit(text, segmentPattern(text), number)
export const fenweiContentBefore = (text: string, at: number) => textBeforeUnit(text, segmentPattern(text), at)

export const hasFenweiZeroSoundCoverage = (text: string) => ALL_SOUND_COVERED.some((words) => words.test(text))

export function inspectFenweiResumableBatch(text: string): FenweiBatchInspection {
  const { content, controlStatus, next, total } = readBatchMarkers(text, 'VQ_FENWEI_BATCH')
  const nextInWords = Number(NEXT_IN_WORDS.exec(content)?.[1]) || undefined
  const segmentNumbers = extractFenweiSegmentNumbers(content)
  const announcesNext = nextInWords !== undefined && !segmentNumbers.includes(nextInWords)
  const isFinal = controlStatus === 'complete' || NOTHING_LEFT.test(content) || declaresLastBatch(content)
  return {
    content,
    controlStatus,
    nextSegmentNumber: next ?? nextInWords,
    totalSegmentCount: total,
    segmentNumbers,
    indexedSegmentNumbers: extractFenweiIndexNumbers(content),
    requestsContinuation: controlStatus === 'continue' || (announcesNext && !isFinal),
    hasZeroSoundCoverage: hasFenweiZeroSoundCoverage(content),
    hasFinalBatchDeclaration: isFinal,
  }
}

export function inspectCompleteFenweiResumableDocument(
  text: string,
  expectedNumbers: readonly number[] = [],
  requireFinalBatchDeclaration = false,
): CompleteDocumentInspection & { segmentNumbers: number[] } {
  const { segmentNumbers, ...batch } = inspectFenweiResumableBatch(text)
  const expected = [...new Set(expectedNumbers)]
  const listed = (numbers: number[]) => numbers.map(fenweiSegmentId).join('、')
  const errors = numberingErrors(segmentNumbers, expected, {
    none: '没有识别到任何“片段编号”',
    repeated: '片段编号存在重复',
    outOfOrder: `片段编号必须从001连续递增，当前为：${listed(segmentNumbers)}`,
    notAsIndexed: `实际片段必须完整覆盖首批索引：${listed(expected)}`,
  })
  const isCovered = coversAll(expected, segmentNumbers)
  if (!isCovered && batch.requestsContinuation) errors.push('仍声明存在下一批或剩余片段')
  if (!batch.hasZeroSoundCoverage) errors.push('缺少最终“未覆盖声音为0”的覆盖结果')
  if (!isCovered && requireFinalBatchDeclaration && !batch.hasFinalBatchDeclaration) {
    errors.push('续批文档缺少最后一批声明')
  }
  return { valid: !errors.length, errors, segmentNumbers }
}

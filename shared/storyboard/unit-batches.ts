// Fine storyboards (units B01, B02 …) and industrial shot lists (SL01, SL02 …), which are read alike.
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
} from './batch-reading'
import { twoDigits } from './segments'

export interface UnitBatchInspection {
  /** The text without its markers. */
  content: string
  controlStatus?: 'continue' | 'complete'
  totalUnitCount?: number
  /** In document order, repeats kept. */
  unitNumbers: number[]
  indexedUnitNumbers: number[]
  requestsContinuation: boolean
  hasFinalBatchDeclaration: boolean
}

export type FineStoryboardBatchInspection = UnitBatchInspection & { nextUnitId?: number }
export type ShotlistBatchInspection = UnitBatchInspection & { nextUnitNumber?: number }
type CompleteUnitDocumentInspection = CompleteDocumentInspection & { unitNumbers: number[] }

const unitHeading = (letters: string) =>
  linePattern(`#{2,6} ${BOLD}${letters} ${UNIT_NUMBER} ${BOLD}[—–：:｜|-] (.*?) ${BOLD}$`)
/** "## B01 雨夜", "## B01段：雨夜", "# **B01**（15秒）", but not "# B2车库的对峙". */
const looseHeading = (letters: string) =>
  linePattern(
    `#{1,6} ${BOLD}(?:【 )?(?:片段|(?:生产)?单元)? ${letters} ${UNIT_NUMBER}(?! [–—~至到-] (?:${letters} )?\\d|[a-z]|(?<=\\D\\d)(?!段|单元)[\u4e00-\u9fff])(?: (?:段|单元) [：:—–｜|-])?(.*)`,
  )
/**
 * - B01：雨夜, 1. B01（15秒）, - [ ] 【B01】雨夜, | 1 | B01 | and B01 雨夜; a number without letters needs a mark behind it.
 * No B01–B04.
 */
const indexEntry = (letters: string) =>
  linePattern(
    String.raw`(?:[-*|] |\d{1,3}[.、)）] )?(?:\[ x?\] )?(?:(?:\d{1,3} \| )?${BOLD}【?${letters} (?=\d)|${BOLD}(?=\d+ ${BOLD}(?:[：:—–｜|-]|$)))` +
      String.raw`${UNIT_NUMBER}(?! [-–—~至到] ${letters} \d)`,
  )
/** For `matchAll`; the groups are number and title. Whatever cuts a document into units must use these two. */
export const FINE_STORYBOARD_UNIT_HEADING = unitHeading('B')
export const SHOTLIST_UNIT_HEADING = unitHeading('SL')

export const fineStoryboardUnitId = (number: number) => `B${twoDigits(number)}`
export const shotlistUnitId = (number: number) => `SL${twoDigits(number)}`

const FINE_STORYBOARD = {
  marker: 'VQ_FINE_STORYBOARD',
  idOf: fineStoryboardUnitId,
  unit: 'B 段',
  noUnit: '没有识别到任何 B 段',
  heading: FINE_STORYBOARD_UNIT_HEADING,
  looseHeading: looseHeading('B'),
  indexHeading: indexHeading('B (?:段|单元)|片段|分镜'),
  indexEntry: indexEntry('B'),
  finalWords: /全部\s*B\s*段[已均]?完成/i,
}

type UnitKind = typeof FINE_STORYBOARD

const SHOTLIST: UnitKind = {
  marker: 'VQ_SHOTLIST',
  idOf: shotlistUnitId,
  unit: 'SL 单元',
  noUnit: '没有识别到任何 SL 生产单元',
  heading: SHOTLIST_UNIT_HEADING,
  looseHeading: looseHeading('SL'),
  indexHeading: indexHeading('SL(?: 单元| 段)?|Shotlist|生产单元|镜头表?'),
  indexEntry: indexEntry('SL'),
  finalWords: /全部\s*SL\s*单元[已均]?完成/i,
}

const indexNumbers = (kind: UnitKind, text: string) => readIndexNumbers(text, kind.indexHeading, kind.indexEntry)

/** Where no heading is written as the skill asks. Parts of a unit may repeat its number, so the first counts. */
function withUnitHeadings({ heading, looseHeading, idOf }: UnitKind, text: string): string {
  if (numbersOf(text, heading).length) return text
  const held = new Set<number>()
  return text.replace(looseHeading, (line: string, digits: string, rest: string) => {
    const number = Number(digits)
    if (held.has(number)) return line
    held.add(number)
    const title = rest.replace(/[*】]+/g, ' ').replace(/^[\s.．、·：:—–｜|-]+/, '')
    return `## ${idOf(number)} — ${title.trim()}`
  })
}

function inspectBatch(kind: UnitKind, text: string): UnitBatchInspection & { next?: number } {
  const { content: received, controlStatus, next, total } = readBatchMarkers(text, kind.marker)
  const content = withUnitHeadings(kind, received)
  const unitNumbers = numbersOf(content, kind.heading)
  const indexed = indexNumbers(kind, content)
  return {
    content,
    controlStatus,
    next,
    totalUnitCount: total,
    unitNumbers,
    // B01渡口 → B02货舱 → B03甲板 is one line, and no index of one.
    indexedUnitNumbers: indexed.length === 1 && unitNumbers.length > 1 ? [] : indexed,
    requestsContinuation: controlStatus === 'continue',
    hasFinalBatchDeclaration:
      controlStatus === 'complete' || declaresLastBatch(content) || kind.finalWords.test(content),
  }
}

function completenessInspector(kind: UnitKind) {
  const { unit, idOf } = kind
  return (
    text: string,
    expectedNumbers: readonly number[] = [],
    requireFinalBatchDeclaration = false,
  ): CompleteUnitDocumentInspection => {
    const { unitNumbers, ...batch } = inspectBatch(kind, text)
    const expected = [...new Set(expectedNumbers)]
    const errors = numberingErrors(unitNumbers, expected, {
      none: kind.noUnit,
      repeated: `${unit}编号存在重复`,
      outOfOrder: `${unit}编号必须从 ${idOf(1)} 连续递增`,
      notAsIndexed: `实际 ${unit}必须完整覆盖全局索引：${expected.map(idOf).join('、')}`,
    })
    // Once everything that is expected stands there, no declaration adds to it or takes from it.
    if (!coversAll(expected, unitNumbers)) {
      if (batch.requestsContinuation) errors.push(`仍声明存在下一批 ${unit}`)
      if (requireFinalBatchDeclaration && !batch.hasFinalBatchDeclaration) errors.push('续批文档缺少最终完成声明')
    }
    return { valid: !errors.length, errors, unitNumbers }
  }
}

export const extractFineStoryboardIndexNumbers = (text: string) => indexNumbers(FINE_STORYBOARD, text)
export const extractShotlistIndexNumbers = (text: string) => indexNumbers(SHOTLIST, text)

export function inspectFineStoryboardBatch(text: string): FineStoryboardBatchInspection {
  const { next, ...batch } = inspectBatch(FINE_STORYBOARD, text)
  return { ...batch, nextUnitId: next }
}

export function inspectShotlistBatch(text: string): ShotlistBatchInspection {
  const { next, ...batch } = inspectBatch(SHOTLIST, text)
  return { ...batch, nextUnitNumber: next }
}

export const fineStoryboardFrom = (text: string, number: number) =>
  textFromUnit(text, FINE_STORYBOARD_UNIT_HEADING, number)
export const shotlistFrom = (text: string, number: number) => textFromUnit(text, SHOTLIST_UNIT_HEADING, number)
export const fineStoryboardBefore = (text: string, at: number) => textBeforeUnit(text, FINE_STORYBOARD_UNIT_HEADING, at)
export const shotlistBefore = (text: string, at: number) => textBeforeUnit(text, SHOTLIST_UNIT_HEADING, at)

export const inspectCompleteFineStoryboardDocument = completenessInspector(FINE_STORYBOARD)
export const inspectCompleteShotlistDocument = completenessInspector(SHOTLIST)

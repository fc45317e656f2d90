// Notes often number their plots without a word for the unit: 1. 夜航——林晚回到渡口。
import type { ProjectKind } from '@shared/projects/types'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { classifyVolumeHeading } from '../text/headings'

/** 一、 heads the parts of a proposal: 一、故事梗概. */
const LISTED_PLOT = /^[^\S\n]*(?:\*\*)?([\d０-９]{1,4})[.．、)）](?!\d)\s*(\S.*)$/
/** （一）夜航. So are the parts of a proposal numbered: （一）故事梗概 */
const BRACKETED_PLOT = new RegExp(`^[^\\S\\n]*(?:\\*\\*)?[(（](${NUMBER})[)）]\\s*(\\S.*)$`)
const ANY_LISTED = new RegExp([LISTED_PLOT, BRACKETED_PLOT].map(({ source }) => source).join('|'), 'gm')
const PART_NAME = /^[^，,。：:]{0,6}(?:梗概|[大章集细]纲|剧情|情节)[^，,。：:]{0,4}[：:]?$/
/** A single one is no list. */
const LEAST_PLOTS = 2

const PART = /^(?:#+\s|[【[]|[一二三四五六七八九十]+[、.．])/
/** Right above a list: 二、主要人物. */
const NO_PLOTS =
  /^[^，,。：:]{0,12}(?:人物|角色|小传|设定|介绍|背景|体系|势力|世界观|卖点|亮点|看点|简介|主题|风格|伏笔|爽点|要求|要点|原则|禁忌|注意|金手指|时间线|桥段|场景|规则)[^，,。：:]{0,4}[：:]?$/

/**
 * The text with a heading for each line that counts on, through the book or anew in each volume; else as it is. A list of
 * people or the like ends at the next heading, or where another one begins.
 */
export function nameListedPlots(text: string, kind: ProjectKind): string {
  const unit = kind === 'short-drama' ? '集' : '章'
  const listed = text.match(ANY_LISTED) ?? []
  const isPart = (line: string) => [NO_PLOTS, PART_NAME].some((name) => name.test(BRACKETED_PLOT.exec(line)?.[2] ?? ''))
  const isBracketed = BRACKETED_PLOT.test(listed[0] ?? '') && !listed.some(isPart)
  let count = 0
  let last: number | undefined
  let mayBeginAnew = false
  let lastOfOthers: number | undefined
  const lines = text.split('\n').map((line) => {
    const isVolume = classifyVolumeHeading(line, kind) === 'named'
    if (isVolume) mayBeginAnew = true
    const [, token = '', plot = ''] = (isBracketed ? BRACKETED_PLOT : LISTED_PLOT).exec(line) ?? []
    const number = parseUnitNumberToken(token)
    if (!number && line.trim()) {
      if (!isVolume && NO_PLOTS.test(line)) lastOfOthers = 0
      else if (isVolume || PART.test(line) || lastOfOthers === 0) lastOfOthers = undefined
    }
    if (number === 1 && lastOfOthers) lastOfOthers = undefined
    if (number && lastOfOthers !== undefined) {
      lastOfOthers = number
      return line
    }
    const countsOn = last === undefined || number === last + 1 || (mayBeginAnew && number === 1)
    if (!number || !countsOn) return line
    last = number
    mayBeginAnew = false
    count++
    return `第${number}${unit} ${plot.replaceAll('**', '')}`
  })
  return count < LEAST_PLOTS ? text : lines.join('\n')
}

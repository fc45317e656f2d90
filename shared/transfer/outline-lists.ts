// Notes often number their plots without a word for the unit: 1. 夜航——林晚回到渡口。
import type { ProjectKind } from '@shared/projects/types'
import { toAsciiDigits } from '@shared/text/unit-numbers'
import { classifyVolumeHeading } from './headings'

/** 一、 heads the parts of a proposal: 一、故事梗概. */
const LISTED_PLOT = /^(?:\*\*)?([\d０-９]{1,4})[.．、)）](?!\d)\s*(\S.*)$/
/** A single one is no list. */
const LEAST_PLOTS = 2

/** The text with a heading for each line that counts on, through the book or anew in each volume; else as it is. */
export function nameListedPlots(text: string, kind: ProjectKind): string {
  const unit = kind === 'short-drama' ? '集' : '章'
  let count = 0
  let last: number | undefined
  let mayBeginAnew = false
  const lines = text.split('\n').map((line) => {
    if (classifyVolumeHeading(line, kind) === 'named') mayBeginAnew = true
    const [, token = '', plot = ''] = LISTED_PLOT.exec(line) ?? []
    const number = Number(toAsciiDigits(token))
    const countsOn = last === undefined || number === last + 1 || (mayBeginAnew && number === 1)
    if (!number || !countsOn) return line
    last = number
    mayBeginAnew = false
    count++
    return `第${number}${unit} ${plot.replaceAll('**', '')}`
  })
  return count < LEAST_PLOTS ? text : lines.join('\n')
}

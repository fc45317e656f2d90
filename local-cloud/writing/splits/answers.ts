// The sample answers of the script split, in whatever phase it is.

import { parseStoryboardCheckShots, type StoryboardCheckShot } from '@shared/storyboard/check-shots'
import { storyboardSoundRanges } from '@shared/storyboard/sound-ranges'
import { readSplitBlock } from '@shared/storyboard/split-prompt'
import { STORYBOARD_CHECK_DIMENSIONS } from '@shared/storyboard/types'
import { asList, asRecord, asText, parseJson, recordList, type UnknownRecord } from '@shared/values'
import { NOT_A_MODEL, reworded } from '../sample-cards'
import { readMaterial } from './material'
import { sampleStoryboard } from './storyboard'
import { sampleUnits } from './units'

// A sample review of a storyboard, with one finding that the sample repair can really mend.

const REPAIR_MARK = '示例修正'
/** What a review may quote of a shot. */
const QUOTE_LENGTH = 24

const quoteOf = ({ picture }: StoryboardCheckShot) => picture.slice(0, QUOTE_LENGTH)
const firstLine = ({ picture }: StoryboardCheckShot) => picture.split('\n', 1)[0] ?? ''

function review(output: string): string {
  const shots = parseStoryboardCheckShots(output)
  const evidence = shots.slice(0, 1).map((shot) => ({ shotId: shot.id, quote: quoteOf(shot) }))
  const checks = STORYBOARD_CHECK_DIMENSIONS.map((id) => ({
    id,
    status: 'checked',
    summary: `【示例】${NOT_A_MODEL}`,
    evidence,
  }))
  const isMendable = (shot: StoryboardCheckShot) =>
    !storyboardSoundRanges(shot).length && output.split(firstLine(shot)).length === 2
  const found = output.includes(REPAIR_MARK) ? undefined : shots.find(isMendable)
  const issues = (found ? [found] : []).map((shot) => ({
    category: 'continuity',
    shotIds: [shot.id],
    outputQuote: quoteOf(shot),
    sourceQuote: '',
    message: '【示例】这一镜可以写明人物的位置。',
    suggestion: `示例：修正后只会在这一行末尾加上“（${REPAIR_MARK}）”。`,
    confidence: 'medium',
  }))
  return JSON.stringify({ checks, issues })
}

function repair(output: string, issue: UnknownRecord): string {
  const { id, shotIds } = issue
  const shot = parseStoryboardCheckShots(output).find((candidate) => asList(shotIds).includes(candidate.id))
  const oldText = shot ? firstLine(shot) : ''
  return JSON.stringify({ edits: [{ oldText, newText: reworded(oldText, REPAIR_MARK), issueIds: [id] }] })
}

/** The request is a line of JSON; nothing when the prompt has none. */
function sampleSoftCheck(prompt: string): string | undefined {
  const request = asRecord(parseJson(/^\{"source":.*\}$/m.exec(prompt)?.[0]))
  const output = asText(request.output)
  if (!output) return undefined
  const [issue] = recordList(request.issues)
  return issue ? repair(output, issue) : review(output)
}

/** A director's control sheet, or the scenes that follow from it. */
function directorStage(prompt: string, isSecond: boolean): string {
  const shots = readMaterial(prompt).beats.map(({ text }, index) => `第${index + 1}镜\n约3秒。${text}`)
  const scenes = ['## 阶段B按场次出稿', ...shots]
  return [...(isSecond ? scenes : ['## 阶段A总控']), `【示例】${NOT_A_MODEL}`].join('\n\n')
}

/** For a skill whose form is unknown here. */
function plainDocument(prompt: string): string {
  const beats = readMaterial(prompt).beats.map(({ text }) => `- ${text}`)
  return [`# 拆分稿（示例）`, `【示例】${NOT_A_MODEL}`, beats.join('\n')].join('\n\n')
}

export function sampleSplit(prompt: string): string {
  const options = readSplitBlock(prompt, 'storyboard_options')
  if (options) return sampleStoryboard(prompt, JSON.parse(options))
  const stage = /“阶段([AB])(?:总控|按场次出稿)”/.exec(prompt)?.[1]
  return (
    sampleSoftCheck(prompt) ??
    sampleUnits(prompt) ??
    (stage ? directorStage(prompt, stage === 'B') : plainDocument(prompt))
  )
}

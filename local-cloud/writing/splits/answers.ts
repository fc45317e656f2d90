// The sample answers of the script split, in whatever phase it is.
import { readSplitBlock } from '@shared/storyboard/split-prompt'
import { NOT_A_MODEL } from '../sample-cards'
import { readMaterial } from './material'
import { sampleSoftCheck } from './soft-check'
import { sampleStoryboard } from './storyboard'
import { sampleUnits } from './units'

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

// The sample answers of the script split, in whatever phase it is.
import { readSplitBlock } from '@shared/storyboard/split-prompt'
import { NOT_A_MODEL } from '../sample-cards'
import { readMaterial } from './material'
import { sampleSoftCheck } from './soft-check'
import { sampleStoryboard } from './storyboard'
import { sampleUnits } from './units'

/** For a skill whose form is unknown here. */
function plainDocument(prompt: string): string {
  const beats = readMaterial(prompt).beats.map(({ text }) => `- ${text}`)
  return [`# 拆分稿（示例）`, `【示例】${NOT_A_MODEL}`, beats.join('\n')].join('\n\n')
}

export function sampleSplit(prompt: string): string {
  const options = readSplitBlock(prompt, 'storyboard_options')
  if (options) return sampleStoryboard(prompt, JSON.parse(options))
  return sampleSoftCheck(prompt) ?? sampleUnits(prompt) ?? plainDocument(prompt)
}

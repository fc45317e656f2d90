import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { normalizeStoryboardOptions } from './options'
import { isOfScript } from './present-names'
import { findRenewal, findSourceWith, reportOnScript } from './script-changes'

const SCRIPT = [
  '7-1 周氏茶业办公室 日 内',
  '人物：周叙、罗曼',
  '罗曼（递平板）：周总，只差一个签名。',
  '周叙（没抬头）：谁不签？',
  '7-2 茶厂门口 夜 外',
  '△罗曼把车窗升上去。',
  '周叙（敲车窗）：罗曼，你下来。',
  '7-3 茶厂车间 夜 内',
  '林禾：火大了。',
].join('\n')
const STORYBOARD = [
  ...['<h2>视频编号 01｜签名</h2>', '<p>罗曼：“周总，只差一个签名。”</p>', '<p>周叙：“谁不签？”</p>'],
  ...['<h2>视频编号 02｜车窗</h2>', '<p>周叙：“罗曼，你下来。”</p>'],
  ...['<h2>视频编号 03｜炒茶</h2>', '<p>林禾：“火大了。”</p>'],
].join('')
const RENAMED = [['罗安', '罗曼']] as const
const storyboard = aParallelDocument({
  ...sourceFieldsOf(SCRIPT),
  storyboardOptions: normalizeStoryboardOptions({}),
  content: STORYBOARD,
})

it('costs only the clips that say the old name', () => {
  const now = SCRIPT.replaceAll('罗曼', '罗安')
  expect(findRenewal(storyboard, now, [])).toEqual([1, 2])
  expect(findRenewal(storyboard, now, RENAMED)).toEqual([2])
  expect(isOfScript(storyboard, now, RENAMED)).toBe(false)
  const spoken = now.replace('罗安，你下来', '罗曼，你下来')
  expect(isOfScript(storyboard, spoken, RENAMED)).toBe(true)
  expect(isOfScript({ ...storyboard, ...sourceFieldsOf(spoken) }, SCRIPT, RENAMED)).toBe(true)
  expect(isOfScript(storyboard, SCRIPT.replace('7-3', '7-4'), [])).toBe(true)
  // A head with nothing below it.
  expect(isOfScript(storyboard, SCRIPT.replace('7-3', '7-3 江边 夜 外\n7-4'), [])).toBe(true)
  // Only the card has the new name so far.
  expect(isOfScript(storyboard, SCRIPT, RENAMED)).toBe(true)

  const report = reportOnScript(storyboard, now, RENAMED)!
  const sourceText = findSourceWith(report, storyboard, now, RENAMED, 2)!
  expect(isOfScript({ ...storyboard, ...sourceFieldsOf(sourceText) }, now, [])).toBe(true)
})

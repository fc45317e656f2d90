import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { renamedIn } from '@shared/episodes/name-index'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { normalizeStoryboardOptions } from './options'
import { isOfScript, unquotedRenamed } from './present-names'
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
const ENGLISH = [
  ...['INT. KITCHEN - DAY', '', 'Mia turns to the window.', ''],
  ...['GRANDMA ROSE (V.O.)', '(softly)', 'Smile, Mia! You are about to', 'become a Whitmore.', ''],
  ...['MIA', 'I can’t do this.'],
]
const CLIPS =
  '<h2>视频编号 01｜Window</h2><p>Grandma Rose：“Smile, Mia! You are about to become a Whitmore.”</p>' +
  '<h2>视频编号 02｜No</h2><p>Mia：“I can’t do this.”</p>'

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
  const madeAnew = (output: string) => {
    const sourceText = findSourceWith(report, storyboard, now, RENAMED, 2, output)!
    return findRenewal({ ...storyboard, ...sourceFieldsOf(sourceText) }, now, [])
  }
  expect([STORYBOARD, STORYBOARD.replace('罗曼，你下来', '罗安，你下来')].map(madeAnew)).toEqual([[2], []])
})

it.each([
  ['青梧', '昭宁'],
  ['文静', '昭宁'],
  ['靜姝', '昭寧'],
])('takes a given name for renamed with the whole one: %s', (given, present) => {
  const cards = {
    characters: [{ name: `沈${present}`, formerNames: [`沈${given}`] }],
    sceneLocations: [],
    propItems: [],
  }
  const script = `7-1 灯铺 夜 内\n△${given}掰开馒头。\n沈${given}（压低声音）：吃吧。\n阿满：${given}姐，你呢？`
  const now = script.replaceAll(given, present)
  const made = { ...storyboard, ...sourceFieldsOf(script) }
  expect(isOfScript(made, now, renamedIn(cards))).toBe(false)
  expect(isOfScript(made, now.replace(`${present}姐`, `${given}姐`), renamedIn(cards))).toBe(true)
})

it.each([
  ['on lines of their own', ENGLISH.join('\n')],
  ['without blank lines', ENGLISH.filter(Boolean).join('\n').replace('to\nbecome', 'to become')],
  [
    'before a colon',
    'INT. KITCHEN - DAY\nGrandma Rose: (softly) Smile, Mia! You are about to become a Whitmore.\nMia: I can’t do this.',
  ],
])('costs the clip that says the old name in an English script, with its speakers %s', (_, script) => {
  const made = { ...storyboard, ...sourceFieldsOf(script), content: CLIPS }
  const now = script.replaceAll('Mia', 'Nora').replaceAll('MIA', 'NORA')
  expect(isOfScript(made, now, [['Nora', 'Mia']])).toBe(false)
  expect(findRenewal(made, now, [['Nora', 'Mia']])).toEqual([1])
  const unsaid = now.replace('Smile, Nora', 'Smile, Mia')
  expect(isOfScript(made, unsaid, [['Nora', 'Mia']])).toBe(true)
})

it('notices the old name also in what somebody without a name says', () => {
  const script = 'INT. KITCHEN - DAY\nan old woman: Smile, Mia!'
  const made = { ...storyboard, ...sourceFieldsOf(script), content: CLIPS }
  expect(isOfScript(made, script.replace('Mia', 'Nora'), [['Nora', 'Mia']])).toBe(false)
})

it.each(['“”', '「」', '『』', '""'])('leaves names as they are said between %s', ([open, close]) => {
  const text = `罗曼：${open}罗曼，你下来。${close}`
  expect(unquotedRenamed(text, (part) => part.replace('罗曼', '罗安'))).toBe(text.replace('罗曼', '罗安'))
})

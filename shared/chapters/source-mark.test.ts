import { withScenesOf } from '@shared/text/scene-numbers'
import { expect, it } from 'vitest'
import { fingerprintBesideMark, isOfText, sourceMarkOf, storedMark } from './source-mark'

const SCRIPT =
  '第7集：赵妈的证词\n7-1 老城区面馆 夜 内\n赵妈（哽咽）：大小姐，三年前夫人不是病死的。\n7-2 门口 夜 外\n△黑衣人抢走布包。'
const AS_EIGHTH = withScenesOf(SCRIPT.replace('第7集', '第8集'), 7, 8)

it.each([
  ['another number', AS_EIGHTH, true],
  ['another title', SCRIPT.replace('赵妈的证词', '病历本'), true],
  ['no heading', SCRIPT.slice(SCRIPT.indexOf('\n')), true],
  ['other paragraphs and commas', SCRIPT.replace('，', ',\n\n'), true],
  ['another story', SCRIPT.replace('三年前', '十年前'), false],
  ['a question for a statement', SCRIPT.replace('死的。', '死的？'), false],
  ['a scene more', `${SCRIPT}\n7-3 车里 夜 内`, false],
])('a text with %s is that of the mark: %s', (_, text, isSame) => {
  expect(isOfText(sourceMarkOf(SCRIPT), text)).toBe(isSame)
  // What was made before this rule, as 8 storyboards whose episodes one insertion has numbered anew.
  if (_ !== 'another title' && _ !== 'no heading' && _ !== 'other paragraphs and commas')
    expect(isOfText(storedMark(fingerprintBesideMark(SCRIPT)), text)).toBe(isSame)
})

it('keeps what is stored: another mark or fingerprint would have everything paid for anew', () => {
  expect(sourceMarkOf(SCRIPT)).toBe('story:11-p1o59n')
  expect(sourceMarkOf('值3.5亿？你走！')).toBe('story:9-hn6fym')
  const texts = ['第一段\n\n 第二段', '😀', 'abc', ' ']
  expect(texts.map(fingerprintBesideMark)).toEqual(['7-qvr223', '2-1kdnhdk', '3-7aigaz', '0-ztntfp'])
})

it('knows an earlier fingerprint again where the scenes alone have got another number', () => {
  const [was, is] = [SCRIPT, AS_EIGHTH].map((script) => script.slice(script.indexOf('\n') + 1)) as [string, string]
  expect(isOfText(storedMark(fingerprintBesideMark(was)), is)).toBe(true)
})

it('takes what nobody has marked for one of today', () => expect(isOfText(storedMark(''), SCRIPT)).toBe(true))

it.each([
  ['the first new name', '赵嫂', true],
  ['the second', '赵婶', true],
  ['somebody else', '钱婶', false],
])('a text that calls somebody who was renamed twice by %s: %s', (_, name, isSame) => {
  const renamed = [['赵婶', '赵妈', '赵嫂']] as const
  const texts = [SCRIPT, SCRIPT.replaceAll('赵妈', name)] as const
  // Whoever undoes it has the former name again.
  for (const [before, now] of [texts, texts.toReversed()])
    expect(isOfText(sourceMarkOf(before!), now!, renamed)).toBe(isSame)
})

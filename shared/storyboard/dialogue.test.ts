/*
 * Checks how script lines become speech turns with a character count and a length risk, how many
 * shots and characters a segment's seconds allow, and how dialogue lines get ids that are then
 * spread over segments. The three areas share no state; the ids that the ledger test produces have
 * the form that the allocation test takes in.
 */
import { expect, it } from 'vitest'
import { analyzeShortDramaDialogueText, extractShortDramaDialogueTurns } from './dialogue'
import { normalizeDialogueIds, normalizeDialogueLedger, validateDialogueAllocation } from './dialogue-ledger'
import {
  getStoryboardSegmentDialogueCapacity,
  getStoryboardShotPacingLimits,
  isStoryboardShotDurationAllowed,
} from './pacing'

// An undefined count means that the line yields no turn at all, not a turn of length zero. In the
// first row the colon inside （看表：三点） must not end the label, and the direction （低声） and the
// punctuation are not counted: 你来了 gives 3 and OK gives 2, so 5.
it.each([
  ['**甲**（看表：三点）OS：（低声）你来了，OK？', 5],
  ['甲、乙：走！', 1],
  ['外婆：吃饭', 2],
  ['林　晚：吃饭', 2],
  ['时　间：三年后', undefined],
  ['夜华：等我', 2],
  ['日 内：客厅', undefined],
  ['夜/外：码头', undefined],
  ['内景：客厅', undefined],
  ['第3场：开场', undefined],
  ['第一场：开场', undefined],
  ['第二幕僚：且慢', 2],
  ['短信：到了吗', undefined],
  ['人物：甲', undefined],
  ['△甲推门：进来', undefined],
  ['08:30 林晚抵达码头', undefined],
  ['7号：10点见', 4],
  ['路人1：3块钱', 3],
  ['Mrs. O’Brien: (quietly) I can’t do this, not today, and you know it.', 15],
  ['FADE IN: a kitchen at night', undefined],
])('counts the speech of %s as %s', (line, count) => {
  expect(extractShortDramaDialogueTurns(line)[0]?.effectiveCharacters).toBe(count)
})

// The field line and the △ line are dropped even when dialogue is assumed. That leaves 好 with 1
// and a line of 46, so 47 in total; the longest alone sets the time, 46 / 4 = 11.5 seconds, and 46
// is the first count that is high-risk.
it('measures unlabelled lines only when asked to', () => {
  const text = `场景：客厅\n△他坐下\n好\n${'字'.repeat(46)}`
  expect(analyzeShortDramaDialogueText(text)).toMatchObject({ turnCount: 0, risk: 'normal' })
  expect(analyzeShortDramaDialogueText(text, { assumeDialogue: true })).toMatchObject({
    turnCount: 2,
    totalCharacters: 47,
    maxEstimatedSeconds: 11.5,
    risk: 'high-risk',
  })
})

// The last column holds those of 1, 2.2, 4.5 and 15 seconds that a shot may last. The same pacing
// rejects 15 seconds in a 20-second segment but accepts it in one of 45.
it.each([
  ['45', 'acting-long-take', { shots: '3–9', targetMinChars: 157, targetMaxChars: 189, wuxiMaxChars: 90 }, [4.5, 15]],
  ['20', 'acting-long-take', { shots: '2–4', targetMaxChars: 84 }, [4.5]],
  ['20', 'fast-cut', { shots: '6–13', targetMaxChars: 60 }, [1]],
  ['30', undefined, { shots: 10, targetMaxChars: 90 }, [2.2]],
])('budgets %s seconds of %s pacing', (duration, pacing, capacity, allowedLengths) => {
  expect(getStoryboardSegmentDialogueCapacity(duration, pacing)).toMatchObject(capacity)
  const limits = getStoryboardShotPacingLimits(duration, pacing)
  expect([1, 2.2, 4.5, 15].filter((seconds) => isStoryboardShotDurationAllowed(seconds, limits))).toEqual(
    allowedLengths,
  )
})

it('numbers a ledger and refuses a faulty one', () => {
  const line = { speaker: ' 甲 ', text: ' 走吧！ ' }
  expect(normalizeDialogueLedger([line])).toEqual([{ id: 'D01', speaker: '甲', text: '走吧！', charCount: 2 }])
  expect(normalizeDialogueLedger([line], true)?.[0]?.text).toBe(line.text)
  // Lines without an id are numbered by position, D01 and D02, and D2 is padded to D02 before the
  // comparison, hence the clash.
  expect(() => normalizeDialogueLedger([line, line, { ...line, id: 'D2' }])).toThrow('重复编号：D02')
  expect(() => normalizeDialogueLedger([{ text: ' ' }], true)).toThrow('D01 缺少台词原文')
  expect(normalizeDialogueIds(['d7', 'D007', 'D100'])).toEqual(['D07', 'D100'])
  expect(() => normalizeDialogueIds(['D0'])).toThrow('编号无效：D0')
})

it('allocates each line once and in order', () => {
  const allocate = (...segments: string[][]) =>
    validateDialogueAllocation(segments.map((dialogueIds) => ({ dialogueIds })))
  // Order goes by number: compared as strings, D100 would sort before D99 and be refused.
  expect(allocate(['D01', 'D99'], ['D100']).size).toBe(3)
  expect(() => allocate(['D01', 'D02'], ['D02'])).toThrow('重复分配：D02')
  expect(() => allocate(['D02'], ['D01'])).toThrow('顺序倒挂：D01')
})

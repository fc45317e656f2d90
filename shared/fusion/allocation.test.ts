import { expect, test } from 'vitest'
import { allocationFingerprint, buildFusionGroupAllocationPlan, sourceUnitLabel, storyBeats } from './allocation'
import { aBlock } from './testing'

const group = (...macroSources: ReturnType<typeof aBlock>[]) => ({ startEpisode: 1, endEpisode: 10, macroSources })
const beats = (count: number) =>
  Array.from({ length: count }, (_, index) => `${index + 1}. 节拍${index + 1}`).join('\n')

test.each([
  ['three beats over ten episodes', [{ content: beats(3) }], [1, 6, 10]],
  ['three beats over four', [{ content: beats(3), startUnit: 1, endUnit: 4 }], [1, 3, 4]],
  ['eight beats over ten', [{ content: beats(9) }], [1, 2, 4, 5, 6, 7, 9, 10]],
  ['more beats than episodes', [{ content: beats(8), startUnit: 9, endUnit: 14 }], [9, 10]],
  ['three single beats', [{}, {}, {}], [2, 6, 9]],
  ['four single beats', [{}, {}, {}, {}], [2, 4, 7, 9]],
])('%s', (_, sources, expected) => {
  const plan = buildFusionGroupAllocationPlan(group(...sources.map((fields, at) => aBlock(`s${at}`, fields))))
  const filled = plan.allocations.filter(({ sourceIds }) => sourceIds.length > 0)
  expect(filled.map(({ episodeNumber }) => episodeNumber)).toEqual(expected)
  expect(plan.status).toBe('confirmed')
})

test('a card with more beats than episodes plays all of them', () => {
  const playedOn = (startUnit: number, endUnit: number) =>
    buildFusionGroupAllocationPlan(group(aBlock('卡', { content: beats(4), startUnit, endUnit })))
      .allocations.slice(startUnit - 1, endUnit)
      .map(({ requiredBeats }) => requiredBeats.join())
  expect(playedOn(2, 3)).toEqual(['节拍1,节拍2', '节拍3,节拍4'])
  expect(playedOn(5, 5)).toEqual(['节拍1,节拍2,节拍3,节拍4'])
})

test('a card that reaches into the next group goes on there', () => {
  const card = aBlock('卡', { content: beats(4), startUnit: 8, endUnit: 14 })
  const played = [1, 11].map((startEpisode) =>
    buildFusionGroupAllocationPlan({ startEpisode, endEpisode: startEpisode + 9, macroSources: [card] })
      .allocations.filter(({ sourceIds }) => sourceIds.length > 0)
      .map(({ episodeNumber, requiredBeats }) => `${episodeNumber} ${requiredBeats}`),
  )
  expect(played).toEqual([
    ['8 节拍1', '10 节拍2'],
    ['12 节拍3', '14 节拍4'],
  ])
})

test('a source outside the group is told, and an episode names all that it plays', () => {
  const chapters = { sourceChapterStart: 3, sourceChapterEnd: 5 }
  const plan = buildFusionGroupAllocationPlan(
    group(
      aBlock('甲', { startUnit: 2, endUnit: 2, ...chapters }),
      aBlock('乙', { startUnit: 2, endUnit: 2 }),
      aBlock('丙', { startUnit: 11, endUnit: 12 }),
    ),
  )
  expect(plan).toMatchObject({
    status: 'ready',
    coverageWarnings: ['素材“丙”的目标范围与本十集组不相交。', '1 张素材卡尚未分配：丙'],
  })
  expect(plan.allocations[1]).toMatchObject({
    sourceIds: ['甲', '乙'],
    purpose: '推进：甲、乙',
    requiredBeats: ['甲', '乙'],
    sourceChapterRanges: [{ start: 3, end: 5 }],
  })
  expect(plan.allocations[0]?.purpose).toBe('承接前集状态，并为下一素材节点补桥。')
})

test('beats are the numbered lines, else the first line of prose, else the label', () => {
  const read = (content: string) => storyBeats(aBlock('卡', { content }))
  expect(read('【冲突】退婚\r\n1. 当众退婚\r\n2） 反将一军\n尾声')).toEqual(['当众退婚', '反将一军'])
  expect(read('【冲突】退婚\n参与角色：甲\n她走了。\n他追。')).toEqual(['她走了。'])
  expect(read('【冲突】退婚\n参与角色：甲')).toEqual(['卡'])
})

test('the fingerprint follows the arrangement, not the labels', () => {
  const [a, b] = [aBlock('a'), aBlock('b')]
  const fingerprint = allocationFingerprint(group(a, b))
  expect(fingerprint).toMatch(/^allocation-[0-9a-f]{8}$/)
  expect(allocationFingerprint(group({ ...a, label: '改名' }, b))).toBe(fingerprint)
  expect(allocationFingerprint(group(b, a))).not.toBe(fingerprint)
})

test('a block is named by the range in its label, else by its own', () => {
  const range = { startUnit: 11, endUnit: 20 }
  expect(sourceUnitLabel(aBlock('第3 - 5集 开局', range))).toBe('第3-5集')
  expect(sourceUnitLabel(aBlock('开局', { ...range, cardId: 'card', unitLabel: '集' }))).toBe('覆盖第11-20集')
  expect(sourceUnitLabel(aBlock('开局', { startUnit: 4, endUnit: 4 }))).toBe('第4章')
})

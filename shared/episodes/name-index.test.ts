import { MEANT_ALONE, NAMED_CAST, STANDING_IN } from '@shared/testing/named-cast'
import { describe, expect, it } from 'vitest'
import { buildAssetNameIndex, episodeAssetGroups } from './name-index'

const index = buildAssetNameIndex(NAMED_CAST)
const words = (text: string) => text.split(' ').filter(Boolean)
const named = (names: string) => words(names).map((name) => ({ id: name, name }))

it.each(MEANT_ALONE)('by the %s %s somebody means %s', (kind, name, meant) => {
  expect([...index.find(kind, name)]).toEqual(meant ? [meant] : [])
})

it('finds the state of a place by what the place is called now', () => {
  const state = { isBaseState: false, baseSceneId: 'room', stateLabel: '雨夜' }
  const scenes = [
    { id: 'room', name: '沈家客厅' },
    { id: 'night', name: '客厅-雨夜', assetState: state },
  ]
  const { find } = buildAssetNameIndex(episodeAssetGroups({ characters: [], scenes }))
  expect([...find('scene', '沈家客厅（雨夜）')]).toEqual(['night'])
})

it.each([
  ['林晚（婚纱）', '婚纱造型'],
  ['林晚·八岁', '八岁'],
  ['林晚（十八岁）', undefined],
  ['林晚（湿发）', undefined],
  ['鬼医', '鬼医', '沈青禾'],
  ['鬼医（受伤）', '鬼医', '沈青禾'],
  ['伊森（警服）', '警服', '伊森·卡特'],
])('%s wears %s', (name, look, person = '林晚') => {
  const { ids, look: found } = index.meant('character', name)
  expect([[...ids], found?.name]).toEqual([[person], look])
})

it('follows a new name unless somebody else is called like the old one, and finds all whom only notes tell apart', () => {
  const characters = [
    { id: 'gu', name: '顾惊鸿', formerNames: ['小满（女主）', '清风', '阿离'] },
    { id: 'wind', name: '清风' },
    { id: 'li', name: '李月', tags: [{ label: '别名：阿离' }] },
    { id: 'lin', name: '小宝（林家）' },
    { id: 'wang', name: '小宝（王家）' },
    { id: 'young', name: '沈舟（少年）' },
    { id: 'now', name: '沈舟' },
  ]
  const { find } = buildAssetNameIndex(episodeAssetGroups({ characters, scenes: [] }))
  const named = ['小满', '清风', '阿离', '小宝', '小宝（王家）', '沈舟'].map((name) => [...find('character', name)])
  expect(named).toEqual([['gu'], ['wind'], ['li'], ['lin', 'wang'], ['wang'], ['now']])
})

it.each(STANDING_IN)('%s', (text, sure, likely = '') => {
  const idsIn = (withShortNames: boolean) =>
    index.scan(text, { longestAmong: 'all kinds', withShortNames }).flatMap(({ ids }) => [...ids])
  expect(idsIn(false)).toEqual(words(sure))
  expect(idsIn(true).toSorted()).toEqual([...words(sure), ...words(likely)].toSorted())
})

it('knows people by one character only where a false hit costs nothing', () => {
  const { scan } = buildAssetNameIndex({ character: named('K 零 夜 七'), scene: [], prop: named('剑') })
  const idsIn = (withShortNames: boolean) =>
    scan('今夜有剑。零道：“OK，K来了。”七月，第七排，七该怎么死？', { withShortNames }).flatMap(({ ids }) => [...ids])
  expect([idsIn(false), idsIn(true)]).toEqual([[], ['零', 'K', '七']])
})

describe('names that are words of an old novel', () => {
  it.each([
    ['陈平安 楚云深 李相公', '寨 信 杖', '且说施恩和武松两个离了平安寨。你们众人不信时，提俺禅杖看。乌云深锁。'],
    ['赵如意 周明月 白衣人', '镜 画 表', '谁料天下竟有这等不如意事，宁可独对着那清风明月。让我拿了镜子再走。'],
    [
      '陈平安 赵如意 孙大圣',
      '金 花 棒',
      '六欲尘情皆剪绝平安无阻拜莲台。棒名如意世间高。世尊金象貌臻臻。一霎时来到花果山。',
    ],
  ])('%s and %s are not found in it', (people, props, text) => {
    const strangers = buildAssetNameIndex({ character: named(people), scene: [], prop: named(props) })
    expect(strangers.scan(text, { withShortNames: true })).toEqual([])
  })
})

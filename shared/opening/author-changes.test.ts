import { normalizeAssetDeletions } from '@shared/extraction/deletions'
import { aChapter, aCharacter, anOutlineItem, aVolume, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { createChangesReader } from './author-changes'

const bookWithout = (deleted: object, members = {}) => {
  const book = aWorkspace(members)
  return { ...book, assetExtractionState: { ...book.assetExtractionState, deleted: normalizeAssetDeletions(deleted) } }
}

test.each([
  ['顾衍', '林晚是顾衍的徒弟。', ['角色“顾衍”已删去']],
  ['顾衍', '林晚守着渡口。', []],
  ['沈砚（少年）', '沈砚守着渡口。', []],
  ['沈砚舟', '沈砚守着渡口。', []],
  ['砚哥', '砚哥守着渡口。', []],
  ['掌柜', '掌柜守着渡口。', ['角色“掌柜”已删去']],
])('of “%s”, whom the author has deleted, “%s” makes a request hear %j', (name, text, told) => {
  const characters = [
    aCharacter({ id: 'a', name: '沈砚', tags: [{ label: '别名：砚哥', tone: 'default' }] }),
    aCharacter({ id: 'b', name: '林晚' }),
  ]
  const book = bookWithout({ characters: { [name]: { name, deletedAt: '2026-01-01' } } }, { characters })
  expect(createChangesReader(book)({ key: 'novel_setting', content: text })).toEqual(told)
})

test.each([
  ['', ['线索“缺页”已在《第二章》收尾']],
  ['c3', ['线索“缺页”已在《第二章》收尾']],
  ['c2', []],
  ['c1', []],
])('a thread that chapter 2 closes is told of as closed at “%s”: %j', (chapterId, told) => {
  const chapters = ['一', '二', '三'].map((n, at) => aChapter({ id: `c${at + 1}`, title: `第${n}章` }))
  const plotThreads = [{ id: 't', title: '缺页', status: 'resolved', openedInChapterId: 'c1', closedInChapterId: 'c2' }]
  const read = createChangesReader(aWorkspace({ chapters, plotThreads }), undefined, chapterId)
  expect(read({ key: 'pending_hooks', content: '旧信少了一张。' })).toEqual(told)
  expect(read({ key: 'novel_setting', content: '旧信少了一张。' })).toEqual([])
})

test.each([
  ['第3章：账本', '墨点在第 2 章认出', 1],
  ['第3章：账本', '墨点在账本里认出', 0],
  ['第2章：账本', '墨点在第 2 章认出', 0],
])('where %s tells the second plot, “%s” is doubted %i time', (title, content, times) => {
  const outlineItems = [anOutlineItem({ title: '第2章：账本' })]
  const read = createChangesReader(aWorkspace({ chapters: [aChapter({ title, outlineItemId: 'o1' })], outlineItems }))
  expect(read({ key: 'pending_hooks', content })).toHaveLength(times)
})

test.each([
  ['红果', 'domestic', '模式：海外短剧', ['现在是投放红果的国内短剧']],
  ['红果', 'domestic', '红果短剧', []],
  ['红果', 'overseas', '目标平台：ReelShort', []],
  ['ReelShort', 'overseas', '目标平台：红果', ['现在是投放ReelShort的海外短剧']],
] as const)(
  'for %s, a drama that is %s and whose papers say “%s” makes a request hear %j',
  (platform, dramaMode, content, told) => {
    const read = createChangesReader(aWorkspace(), { targetPlatform: platform, dramaMode })
    expect(read({ key: 'task_plan', content })).toEqual(told)
  },
)

const AT = (day: number) => `2026-03-0${day}`
const told = (...names: string[]) => [`剧情照改写过的写，越靠前的越新：${names.join('、')}`]

test.each([
  ['nothing', {}, []],
  ['the summary', { summary: AT(2) }, told('《终局》的摘要“两人分手”')],
  ['a setting', { setting: AT(2) }, told('设定“结局”')],
  ['a file after the summary', { summary: AT(2), task_plan: AT(3) }, told('《创作计划》', '《终局》的摘要“两人分手”')],
  ['the summary after a setting', { summary: AT(3), setting: AT(2) }, told('《终局》的摘要“两人分手”', '设定“结局”')],
  ['a fate after the summary', { summary: AT(2), card: AT(3) }, told('角色“林晚”', '《终局》的摘要“两人分手”')],
])(
  'where the author has rewritten %s, an older paper gives way to it',
  (_, { setting, card, ...parts }: Record<string, string>, changes) => {
    const book = aWorkspace({
      outlineVolumes: [{ ...aVolume({ title: '终局', summary: '两人分手' }), rewrittenAt: parts }],
      worldviewEntries: [
        { id: 'w', type: '法则', title: '结局', createdAt: AT(1), updatedAt: AT(9), rewrittenAt: setting },
      ],
      characters: [aCharacter({ name: '林晚', rewrittenAt: card })],
    })
    expect(createChangesReader(book)({ key: 'novel_setting', content: '两人成亲。' })).toEqual(changes)
  },
)

import { matchStableChapterImportIds } from '@shared/chapters/reimport'
import { aChapter } from '@shared/testing/builders'
import { unitWordsOf } from '@shared/text/unit-words'
import { expect, test } from 'vitest'
import { findKnownChapters, findTwins } from './known-chapters'
import { describeRevision, matchRevision } from './revision'

const chapters = (titles: Record<string, string>) =>
  Object.entries(titles).map(([title, content]) => aChapter({ id: title, title, content }))
const book = chapters({
  '第1章：夜航': '她上了船。',
  '第2章：雾港': '江上雾很大。',
  '第3章：重逢': '他在等她。',
  尾声: '灯灭了。',
})

test('a revision is known by texts, names and numbers, and tells what only one side has', () => {
  const file = chapters({
    '第1章：起航': '她上了船。',
    '第2章：管家': '门开了。',
    '第3章：重逢': '他没有来。',
    尾声: '灯灭了。',
  })
  const matches = matchRevision(book, file)!
  expect([...matches]).toEqual([
    ['第1章：起航', '第1章：夜航'],
    ['第3章：重逢', '第3章：重逢'],
    ['尾声', '尾声'],
  ])
  // Another name and another text: what was written here stays, and both are named.
  expect(describeRevision(book, file, matches, unitWordsOf('novel'))).toBe(
    '文件是书里正文的修订稿，认出了 3 章。“第2章：管家”在书里没有对应的章节，会按文件里的位置加入。文件里没有“第2章：雾港”，仍保留在原处；其余标题换成文件里的，章数会有重复，请核对。',
  )
  const inserted = chapters({
    '第1章：夜航': '她上了船。',
    '第2章：管家': '门开了。',
    '第3章：雾港': '江上雾很大。',
    尾声: '灯灭了。',
  })
  expect(describeRevision(book, inserted, matchRevision(book, inserted)!, unitWordsOf('novel'))).toBe(
    '文件是书里正文的修订稿，认出了 3 章。“第2章：管家”在书里没有对应的章节，会按文件里的位置加入。文件里没有“第3章：重逢”，仍保留在原处；其余标题换成文件里的，章数会有重复，请核对。',
  )
})

test('the half of the last chapter that became a new one is named when the whole comes back', () => {
  const written = { '第3章：管家': '门在她身后开了。', '第4章：重逢': '他在等她。' }
  const held = chapters({ '第1章：夜航': '她上了船。', '第2章：雾港': '江上雾很大。', ...written })
  const file = chapters({ '第1章：夜航': '她上了船。', '第2章：雾港': '江上雾很大。门在她身后开了。' })
  const twins = findTwins(held, file)
  expect(describeRevision(held, file, matchRevision(held, file, twins)!, unitWordsOf('novel'), twins)).toBe(
    '文件是书里正文的修订稿，认出了 2 章。文件里没有“第3章：管家”，仍保留在原处。',
  )
})

test('no number is called double where every volume counts from 1', () => {
  const held = ['第1章：夜航', '第2章：雾港', '第3章：重逢', '第1章：上岸', '第2章：管家'].map((title) => ({
    id: title,
    title,
  }))
  const file = [...held.toSpliced(2, 1), { id: 'new', title: '第3章：遗嘱' }]
  const matches = new Map(file.slice(0, -1).map(({ id }) => [id, id]))
  expect(describeRevision(held, file, matches, unitWordsOf('novel'))).toMatch(/“第3章：重逢”，仍保留在原处。$/)
})

test.each([
  ['a name that comes again behind them', { '第3章：重逢': '他在等她。', '第4章：夜航': '她笑了。' }, '第3章：重逢'],
  ['as many new ones', { '第1章：管家': '门开了。', '第2章：起航': '她上了船。' }, '第1章：夜航'],
  [
    'a name from the chapters before them',
    { '第2章：雾港': '江上雾很大。', '第3章：夜航': '她笑了。', '第4章：重逢': '他在等她。' },
    '第2章：雾港 第3章：重逢',
  ],
  [
    'a name from the chapters behind them',
    { '第1章：夜航': '她上了船。', '第2章：重逢': '她笑了。', '第3章：雾港': '江上雾很大。' },
    '第1章：夜航 第2章：雾港',
  ],
])('known chapters replace their own, and no others: %s', (_, titles, expected) => {
  expect([...matchRevision(book, chapters(titles))!.values()].sort().join(' ')).toBe(expected)
})

test('a book that comes back in traditional characters replaces its chapters, whatever they are called', () => {
  const spoken = chapters({ '第1章：雾港': '雾很大。“谁？”她问。', '第2章：龙门': '门开了。“是我。”' })
  const file = chapters({ '第1章：霧港': '霧很大。「誰？」她問。', '第2章：龍門': '門開了。「是我。」' })
  const matches = [
    ['第1章：霧港', '第1章：雾港'],
    ['第2章：龍門', '第2章：龙门'],
  ]
  expect([...matchRevision(spoken, file)!].sort()).toEqual(matches)
  expect([...matchStableChapterImportIds(spoken, file, 'novel')]).toEqual(matches)
  expect([...findKnownChapters(spoken, file)]).toEqual(file.map(({ id }) => id))
})

test.each([
  [{ '第4章：归来': '天亮了。', '第5章：重逢': '她笑了。', '第6章：对质': '他没有说话。' }],
  [{ '第30章：重逢': '她笑了。' }],
])('the next chapters of a book are no revision', (titles) => {
  expect(matchRevision(book, chapters(titles))).toBeUndefined()
})

const SCENES = [
  ['沈念', '这份合同，我不会签', '把钢笔放回笔筒', '你父亲签过了', '推过来一只牛皮纸信封'],
  ['顾霆深', '谁让你动她的东西', '一脚踢开书房的门', '钥匙是老太太给的', '窗外的雨越下越大'],
  ['沈念', '孩子是你的，信不信由你', '撕掉化验单', '三年前你怎么不说', '电梯门慢慢合上'],
  ['陆景川', '股东大会改到明天早上', '挂断电话', '谁走漏了风声', '屏幕上的曲线跌到谷底'],
  ['沈念', '我替他坐过牢，他欠我的', '摘下戒指放在碑前', '墓园八点关门', '一只黑猫从石阶上跑过'],
]
const episode = (
  [who, one, act, other, last]: string[],
  number: number,
  names: Record<string, string> = {},
  every = 0,
) => {
  const lines = [
    `${number}-1 日 内 老宅`,
    `${who}（${act}）：${one}。`,
    `管家：${other}。`,
    `△${who}没有回头，${last}。`,
  ]
  const written = lines.map((line, at) =>
    every && at % every === 1 ? `${who}：这一句是编剧新写的第${number}句` : line,
  )
  return Object.entries(names).reduce((text, [name, now]) => text.replaceAll(name, now), written.join('\n'))
}

test.each([
  ['one lead has another name', { 沈念: '沈微' }, 0],
  ['both leads have', { 沈念: '苏荷', 顾霆深: '周叙', 陆景川: '林远' }, 0],
  ['lines are polished', {}, 3],
  ['all of that', { 沈念: '苏荷', 顾霆深: '周叙', 陆景川: '林远' }, 3],
])('a script without titles replaces its own episodes behind an inserted one: %s', (_, names, every) => {
  const held = SCENES.map((scene, at) =>
    aChapter({ id: `h${at + 1}`, title: `第${at + 1}集：导入正文`, content: episode(scene, at + 1) }),
  )
  const added = ['采茶女', '今年的新茶出来了', '背着竹篓下山', '先给我留二两', '山谷里响起歌声']
  const revised = SCENES.toSpliced(1, 0, added).map((scene, at) =>
    aChapter({ id: `f${at + 1}`, title: `第${at + 1}集`, content: episode(scene, at + 1, names, every) }),
  )
  const matches = matchRevision(held, revised)
  expect([...(matches ?? [])].sort()).toEqual([
    ['f1', 'h1'],
    ['f3', 'h2'],
    ['f4', 'h3'],
    ['f5', 'h4'],
    ['f6', 'h5'],
  ])
  expect(findKnownChapters(held, revised)).toEqual(new Set(['f1', 'f3', 'f4', 'f5', 'f6']))
})

test.each([
  ['the one with its name', ['第1章：渡口', '第2章：夜航'], '第2章：夜航'],
  ['the first where no name tells', ['第1章：夜航（上）', '第2章：夜航（下）'], '第1章：夜航（上）'],
])('of a chapter that was cut in two, it stays with %s', (_, [first = '', second = ''], expected) => {
  const lines = SCENES.map((scene, at) => episode(scene, at + 1))
  const held = chapters({ '第1章：夜航': lines.join('\n') })
  const file = chapters({ [first]: lines.slice(0, 2).join('\n'), [second]: lines.slice(2).join('\n') })
  expect([...matchRevision(held, file)!]).toEqual([[expected, '第1章：夜航']])
})

test('a rewritten line that stands in the next episode, too, takes that from nobody', () => {
  const next = SCENES.slice(0, 4)
    .map((scene) => episode(scene, 2))
    .join('\n')
  const held = chapters({ 第1集: '她上了船。', 第2集: next })
  const file = chapters({ 第1集: '她下了船，推过来一只牛皮纸信封。', 第2集: next })
  expect(Object.fromEntries(matchRevision(held, file)!)).toEqual({ 第1集: '第1集', 第2集: '第2集' })
})

test('a chapter whose scene has moved to the next one keeps its name, and replaces only its own', () => {
  const [one, moved, second, third, rewritten] = SCENES.map((scene, at) => episode(scene, at + 1))
  const held = chapters({ '第1章：夜航': rewritten!, '第2章：雾港': [moved, second, third].join('\n') })
  const file = chapters({ '第1章：夜航': `${one}\n${moved}`, '第2章：灯塔': `${second}\n${third}` })
  expect(Object.fromEntries(matchRevision(held, file)!)).toEqual({
    '第1章：夜航': '第1章：夜航',
    '第2章：灯塔': '第2章：雾港',
  })
})

test('chapters come back to themselves where the parts of one stand beside the whole', () => {
  const parts = SCENES.slice(0, 2).map((scene, at) => episode(scene, at + 1))
  const held = chapters({ '第1章：夜航': parts.join('\n'), 第2章: parts[0]!, 第3章: parts[1]! })
  expect(matchRevision(held, held)).toEqual(new Map(held.map(({ id }) => [id, id])))
})

test('as many new episodes behind it make a revision no other file', () => {
  const held = SCENES.map((scene, at) =>
    aChapter({ id: `h${at + 1}`, title: `第${at + 1}集：导入正文`, content: episode(scene, at + 1) }),
  )
  const news = Array.from({ length: 8 }, (_, at) => [
    `新人${at}`,
    `新的台词${at}甲`,
    `新的动作${at}乙`,
    `回答${at}丙`,
    `新的画面${at}丁`,
  ])
  const revised = [news[0]!, ...SCENES, ...news.slice(1)].map((scene, at) =>
    aChapter({ id: `f${at + 1}`, title: `第${at + 1}集`, content: episode(scene, at + 1) }),
  )
  const matches = matchRevision(held, revised)!
  expect([...matches].sort()).toEqual([
    ['f2', 'h1'],
    ['f3', 'h2'],
    ['f4', 'h3'],
    ['f5', 'h4'],
    ['f6', 'h5'],
  ])
  expect(describeRevision(held, revised, matches, unitWordsOf('short-drama'))).toContain(
    '按正文对应：“第2集”是书里的“第1集：导入正文”、',
  )
  expect(matchRevision(held, revised.slice(6))).toBeUndefined()
})

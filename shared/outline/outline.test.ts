import { aChapter, aVolume } from '@shared/testing/builders'
import { describe, expect, it } from 'vitest'
import { SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY, SHORT_DRAMA_DEFAULT_VOLUME_TITLE } from '../stand-ins/outline'
import { buildOutlineCollection } from './collection'
import { findVolume } from './find-volume'
import { insertIntoVolumeSection, moveItemWithinVolume } from './items'
import { createUnitTitles, followingTitles, insertIntoStory, nextUnitNumber } from './next-number'
import { findLegacyGeneratedEmptyVolumeIds, formatVolumeLabel } from './volumes'
import { nextWordTarget, normalizeOutlineWordTarget, normalizeVolumeWordTarget } from './word-targets'
import { normalizeWorkflowDocuments } from './workflow-documents'

describe('word targets', () => {
  it.each([
    ['3000-5000字', '3000', '1000'],
    ['约2500字', '2500', '1800'],
    ['约两千五百字', '2500', '1800'],
    ['两千五', '2500', '1800'],
    ['一千二到一千五', '1200', '1200'],
    ['两千零五字', '2005', '1800'],
    ['1.2千字', '1200', '1200'],
    ['1千2百字', '1200', '1200'],
    ['1万2', '12000', '1800'],
    ['1.2w字', '12000', '1800'],
    ['2k5', '2500', '1800'],
    ['12345678', '123456', '1800'],
    ['20集', '3000', '1000'],
    ['1,200', '1200', '1200'],
    [500, '500', '600'],
    ['１２００字', '1200', '1200'],
    [undefined, '3000', '1000'],
  ])('reads the chapter target %j', (target, novel, drama) => {
    expect(normalizeOutlineWordTarget(target)).toBe(novel)
    expect(normalizeOutlineWordTarget(target, 'short-drama')).toBe(drama)
  })

  it('counts a group in episodes', () => {
    const targets = [
      '80 集',
      '500集',
      '0集',
      '３６集',
      '10万字',
      '5万',
      '1-20集',
      '24集（每集约800字）',
      '每集800字，共二十四集',
    ].map((target) => normalizeVolumeWordTarget(target, 'short-drama'))
    expect(targets).toEqual(['80集', '300集', '60集', '36集', '60集', '60集', '1集', '24集', '24集'])
  })
})

describe('volumes', () => {
  it('labels a volume without repeating its number', () => {
    expect(formatVolumeLabel({ title: '初遇' }, 20)).toBe('第二十一卷：初遇')
    expect(formatVolumeLabel({ title: '第一卷：初遇' }, 0, 'compact')).toBe('卷一：初遇')
    expect(formatVolumeLabel({ title: '第2卷' }, 1)).toBe('第二卷')
    expect(formatVolumeLabel({ title: '卷二 风起' }, 1)).toBe('第二卷：风起')
    expect(formatVolumeLabel({ title: '第1卷风起' }, 0)).toBe('第一卷：风起')
    expect(formatVolumeLabel({ title: '上卷：潮起' }, 0)).toBe('上卷：潮起')
    expect(formatVolumeLabel({ title: '第一组织' }, 0, 'formal', 'short-drama')).toBe('第一组：第一组织')
    expect(formatVolumeLabel({ title: ' ' }, 0, 'formal', 'short-drama')).toBe('第一组：未命名分组')
  })

  it.each([
    ['第2卷', '潮落'],
    ['2', '潮落'],
    ['卷二', '潮落'],
    [' 潮 落 ', '潮落'],
    ['第二卷：潮落', '潮落'],
    ['第3卷《归航》', '第三卷 歸航'],
    ['归航', '第三卷 歸航'],
    ['第四卷：第五卷', '第五卷'],
    ['第五卷', '第五卷'],
    ['第四卷', undefined],
    ['第9卷', undefined],
    ['潮', undefined],
    ['', undefined],
  ])('finds the volume that is called %j', (name, title) => {
    const volumes = ['初遇', '潮落', '第三卷 歸航', '第五卷'].map((each) => ({ title: each }))
    expect(findVolume(volumes, name, 'novel')?.title).toBe(title)
  })

  it('places and moves entries without disturbing other volumes', () => {
    const entries = ['a1', 'b1', 'a2', 'a3', 'b2'].map((id) => ({ id, volumeId: id.charAt(0) }))
    const ids = (list: typeof entries) => list.map(({ id }) => id).join(' ')
    expect(ids(moveItemWithinVolume(entries, 'a3', 'first'))).toBe('a3 b1 a1 a2 b2')
    expect(ids(moveItemWithinVolume(entries, 'b1', 'down'))).toBe('a1 b2 a2 a3 b1')
    expect(moveItemWithinVolume(entries, 'a1', 'up')).toBe(entries)
    expect(ids(insertIntoVolumeSection(entries, { id: 'a4', volumeId: 'a' }))).toBe('a1 b1 a2 a3 a4 b2')
    expect(ids(insertIntoVolumeSection(entries, { id: 'c1', volumeId: 'c' }))).toBe('a1 b1 a2 a3 b2 c1')
  })

  it('finds only the generated groups that nobody touched', () => {
    const generated = { title: SHORT_DRAMA_DEFAULT_VOLUME_TITLE, summary: SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY }
    const workflowDocuments = normalizeWorkflowDocuments([{ key: 'findings', content: '笔记' }])
    const project = {
      projectKind: 'short-drama' as const,
      outlineVolumes: [
        aVolume({ ...generated, id: 'volume-1' }),
        aVolume({ ...generated, id: 'volume-2' }),
        aVolume({ ...generated, id: 'volume-3', workflowDocuments }),
        aVolume({ ...generated, id: 'volume-4', title: '番外' }),
        aVolume({ ...generated, id: undefined }),
      ],
      outlineItems: [],
      chapters: [aChapter({ volumeId: 'volume-1' })],
    }
    expect(findLegacyGeneratedEmptyVolumeIds(project)).toEqual(['volume-2'])
    expect(findLegacyGeneratedEmptyVolumeIds({ ...project, chapters: [] })).toEqual([])
  })
})

it('collects the plots of a range', () => {
  const units = [
    { unitNumber: 3, title: '第三集：', summary: ' 决裂 ' },
    { unitNumber: 4, title: '第一集团军', summary: '入城' },
    { unitNumber: 1, title: 'Episode 1 - 重逢', conflict: '旧账', summary: '相见' },
    { unitNumber: 2, title: '空', summary: ' ' },
    { unitNumber: 6, summary: '在外' },
  ]
  expect(buildOutlineCollection({ startUnit: 0, endUnit: 5, units })).toBe(
    '【第1-5集剧情合集】\n已收录 3/5 集\n\n第1集：重逢\n核心冲突：旧账\n剧情：\n相见\n\n第3集：未命名\n剧情：\n决裂\n\n第4集：第一集团军\n剧情：\n入城',
  )
  expect(buildOutlineCollection({ startUnit: 2, units })).toBe('')
})

it.each([
  ['numbers that run on through the book', [1, 2, 3, 4], 5],
  ['numbers that begin anew in each volume', [1, 2, 1, 2], 1],
])('numbers the first chapter of a new volume after %s', (_, numbers, next) => {
  const volumes = ['v1', 'v2', 'v3'].map((id) => aVolume({ id }))
  const chapters = numbers.map((number, at) => ({ title: `第${number}章：雨`, volumeId: at < 2 ? 'v1' : 'v2' }))
  const withPrologue = [...chapters, { title: '楔子', volumeId: 'v3' }]
  expect([chapters, withPrologue].map((book) => nextUnitNumber(volumes, 'v3', book, 'novel'))).toEqual([next, next])
})

it.each([
  ['of a chapter that the team has deleted', ['第1章：雨', '第2章：雪（冲突副本）'], 2],
  ['behind chapters whose names say none', ['楔子', '第1章：雨', '夜雨', '3'], 4],
  ['behind what stands beside the story', ['第1章：雨', '第2章：雪', '番外：灯', '间章 雪', '上架感言'], 3],
])('goes on with the number %s', (_, titles, next) => {
  const chapters = titles.map((title) => ({ title, volumeId: 'v1' }))
  expect(nextUnitNumber([aVolume({ id: 'v1' })], 'v1', chapters, 'novel')).toBe(next)
})

it.each([
  ['第一百二十章 雨', '第一百二十一章：新章节'],
  ['第一一九章 雨', '第一二〇章：新章节'],
  ['第九十九回 雨', '第一百回：新章节'],
  ['第009章 雨', '第010章：新章节'],
  ['雨', '第2章：新章节'],
])('what follows %s looks like it', (title, expected) => {
  const units = [{ title, volumeId: 'v1' }]
  expect(createUnitTitles([aVolume({ id: 'v1' })], 'v1', units)('新章节')).toBe(expected)
})

it.each([
  [
    [41, 42],
    ['夺船', '对质'],
  ],
  [
    [42, 43],
    ['第41章：夺船', '对质'],
  ],
  [
    [1, 41],
    ['第41章：夺船', '第42章：对质'],
  ],
])('a plot of the first volume does not take a number of the second one, which has %j', (numbers, expected) => {
  const items = [40, ...numbers].map((n, at) => ({ title: `第${n}章 雨`, volumeId: at ? 'v2' : 'v1' }))
  expect(followingTitles(['夺船', '对质'], [aVolume({ id: 'v1' }), aVolume({ id: 'v2' })], 'v1', items)).toEqual(
    expected,
  )
})

it('leaves the numbers of a later volume to that also behind a chapter that got none', () => {
  const units = ['第40章 雨', '新章节', '第41章 雪'].map((title, at) => ({ title, volumeId: at < 2 ? 'v1' : 'v2' }))
  expect(createUnitTitles([aVolume({ id: 'v1' }), aVolume({ id: 'v2' })], 'v1', units)('新章节')).toBe('新章节')
})

it.each([
  [
    'with numbers of their own',
    ['第1章：夺船', '尾声', '对质'],
    ['第9章 新官', '第10章 堤坝'],
    ['第11章：夺船', '尾声', '第12章：对质'],
  ],
  ['beside names', ['序', '尾聲：归航', '终章前夜'], ['第9章 新官'], ['序', '尾聲：归航', '第10章：终章前夜']],
  [
    'in a book that counts in 回',
    ['第三十一回：守灯人', '【第32回】船契', '第三十三回《归航》', '第三十四回'],
    ['第三十回 空宅'],
    ['第三十一回：守灯人', '第三十二回：船契', '第三十三回：《归航》', '第三十四回'],
  ],
  ['in a book that counts in words', ['夺船'], ['第九章 新官'], ['第十章：夺船']],
  ['in a book that does not count', ['夺船'], ['新官'], ['夺船']],
])('plots go on from the last one %s', (_, titles, before, expected) => {
  const items = before.map((title) => ({ title, volumeId: 'v2' }))
  expect(followingTitles(titles, [aVolume({ id: 'v1' }), aVolume({ id: 'v2' })], 'v2', items)).toEqual(expected)
})

it.each([
  [['2000'], '2000'],
  [['2000', '2000', '2500'], '2000'],
  [['2000', '2000', '2500', '2500'], '2500'],
  [['8214', '4137', '6512'], '3000'],
  [[], '3000'],
])('after parts of %j characters the next one has %s', (targets, expected) => {
  expect(
    nextWordTarget(
      targets.map((wordTarget) => ({ wordTarget })),
      'novel',
    ),
  ).toBe(expected)
})

it.each([
  ['第6章', '第7章'],
  ['第3章', '第4章'],
  ['第10章', '尾声'],
  ['夜宴', '尾声'],
  ['楔子', '第1章'],
  ['番外：旧灯', undefined],
])('%s comes without a place, and stands before %s, whatever number an inserted one has', (title, next) => {
  const titles = ['第1章', '第2章', '第9章：插曲', '第3章', '第4章', '第5章', '第7章', '尾声']
  const units = titles.map((name) => ({ id: name, volumeId: 'v1', title: name }))
  const placed = insertIntoStory(units, { id: 'new', volumeId: 'v1', title })
  expect(placed[placed.findIndex(({ id }) => id === 'new') + 1]?.title).toBe(next)
})

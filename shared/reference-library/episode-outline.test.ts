import { expect, test } from 'vitest'
import { buildContiguousEpisodeGroups } from './episode-groups'
import { extractEpisodeNumberFromFileName, parseEpisodeNumberToken } from './episode-numbers'
import { parseEpisodeHeading, parseEpisodeOutlineDocument, reconcileImportedEpisodeOutlines } from './episode-outline'

test.each([
  ['０012', 12],
  ['0', undefined],
  ['10000', undefined],
  ['一二三', 123],
  ['二〇', 20],
  ['十', 10],
  ['一百 零五', 105],
  ['两千', 2000],
  ['万五', undefined],
  ['1二', undefined],
  ['', undefined],
])('the token "%s" is the number %s', (token, number) => {
  expect(parseEpisodeNumberToken(token)).toBe(number)
})

test.each([
  ['01.txt', 1],
  ['EP02.md', 2],
  ['集纲/霸总 第１２集.docx', 12],
  ['第一季 E05', 5],
  ['霸总 第十二集.txt', 12],
  ['第三集团军.txt', undefined],
  ['霸总Episode-7 终稿.txt', 7],
  ['s01e02', undefined],
  ['第0集.txt', undefined],
  ['20240101.txt', undefined],
])('the file name %s names the episode %s', (name, number) => {
  expect(extractEpisodeNumberFromFileName(name)).toBe(number)
})

test.each([
  ['第1集 开端', '第1集：开端'],
  ['## 第 十二 集', '第12集'],
  ['**第3集**：归来', '第3集：归来'],
  ['【第4集：退婚】', '第4集：退婚'],
  ['EP05-码头', '第5集：码头'],
  ['**EP06｜码头** 💰', '第6集：码头 💰'],
  ['Episode 6', '第6集'],
  ['- 第1集', '第1集'],
  ['2. 第12集：反击', '第12集：反击'],
  ['第7集 她当众退婚。', '第7集'],
  [`第8集 ${'长'.repeat(33)}`, '第8集'],
  ['第3集的伏笔在此回收', undefined],
  ['第1-10集：开局', undefined],
  ['这是第9集', undefined],
])('the line %s opens the episode %s', (line, title) => {
  expect(parseEpisodeHeading(line)?.title).toBe(title)
})

test('every line lands in one episode, and what stands before the first heading stays with it', () => {
  const text = '\uFEFF总纲\r\n\r\n第2集 反击\r\n她回来了。\r\n\r\n第1集\r\n　她走了。\r\n'
  const episodes = parseEpisodeOutlineDocument(text)
  expect(episodes).toEqual([
    { episodeNumber: 1, title: '第1集', content: '第1集\n　她走了。', characterCount: 7 },
    { episodeNumber: 2, title: '第2集：反击', content: '总纲\n\n第2集 反击\n她回来了。', characterCount: 12 },
  ])
  expect(reconcileImportedEpisodeOutlines(text, '', episodes).correctedImportedResult).toBe(false)
  expect(reconcileImportedEpisodeOutlines(text, '', episodes.slice(1)).correctedImportedResult).toBe(true)
  expect(() => parseEpisodeOutlineDocument('第3集\n第4集\n第三集\n她走了。')).toThrow('集纲中出现重复集数：第3集。')
})

test('neither a table of contents nor a line that speaks of an episode makes a second one', () => {
  const text =
    '目录\n第1集 退婚\n第2集 反击\n\n第1集 退婚\n她走了。\n第1集结尾：雨停。\n第2集 反击\n第1集开始付费。\n- 第3集揭晓身世。\n- 第4集：遗书'
  expect(parseEpisodeOutlineDocument(text)).toMatchObject([
    { title: '第1集：退婚', content: '目录\n\n第1集 退婚\n第1集 退婚\n她走了。\n第1集结尾：雨停。' },
    { title: '第2集：反击', content: '第2集 反击\n\n第2集 反击\n第1集开始付费。\n- 第3集揭晓身世。\n- 第4集：遗书' },
  ])
  const highPoints = '付费点\n第1集：离场\n第2集：验钞'
  expect(parseEpisodeOutlineDocument(`第1集 退婚\n她走了。\n第2集 反击\n雨停了。\n${highPoints}`)).toMatchObject([
    {},
    { title: '第2集：反击', content: `第2集 反击\n雨停了。\n${highPoints}` },
  ])
})

test('each row of a table is an episode', () => {
  const text = '| 集数 | 标题 | 剧情 |\n|---|---|---|\n| 第1集 | 退婚 | 她走了。 |\n| 第2集 | 反击 | 她回来了。 |'
  expect(parseEpisodeOutlineDocument(text).map(({ content }) => content)).toEqual([
    '第1集 退婚\n她走了。',
    '第2集 反击\n她回来了。',
  ])
})

test('a text without headings is the episode that its file names', () => {
  expect(parseEpisodeOutlineDocument(' 她走了。\n', '07.txt')).toMatchObject([
    { episodeNumber: 7, content: '她走了。' },
  ])
  expect(parseEpisodeOutlineDocument('她走了。', '大纲.txt')).toEqual([])
})

test.each<[number, number[], string[]]>([
  [25, [], ['1-10', '11-20', '21-25']],
  [20, [13, 14], ['1-10', '11-12', '15-20']],
  [14, [1, 2], ['3-12', '13-14']],
])('%s episodes without %s make the groups %s', (last, missing, ranges) => {
  const numbers = Array.from({ length: last }, (_, index) => index + 1).filter((number) => !missing.includes(number))
  const groups = buildContiguousEpisodeGroups(numbers.map((episodeNumber) => ({ episodeNumber })))
  expect(groups.map(({ startEpisode, endEpisode }) => `${startEpisode}-${endEpisode}`)).toEqual(ranges)
})

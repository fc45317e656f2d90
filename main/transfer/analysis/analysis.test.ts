import { expect, test } from 'vitest'
import { isValidKeywordCandidate, selectDistinctKeywords } from './keywords'
import { computeMetrics } from './metrics'
import { extractReferenceNovelContextFromText } from './reference-context'
import { mergeSectionsIntoChunks, splitChapters } from './sections'

const source = { fileName: '灯船.txt', fileType: 'txt' } as const
const lengths = (texts: string[]) => texts.map(({ length }) => length)
const filled = (...sizes: number[]) => sizes.map((size) => '字'.repeat(size))

test('a book is sampled from its first to its last chapter', async () => {
  const body = '林黛玉望着码头。“灯船来了！”这个时候，他们已经知道了。\n'.repeat(150)
  const chapters = Array.from({ length: 20 }, (_, index) => `第${index + 1}章 夜航\n${body}`)
  const context = await extractReferenceNovelContextFromText(`序言\n${chapters.join('')}`, source)
  expect(context).toMatchObject({ title: '灯船', chapterCount: 20, excerpt: chapters[0]!.slice(0, 800) })
  expect(context.analysisSample.match(/【.+】\n第\d+章/g)).toEqual([
    '【开篇样本】\n第1章',
    '【中段样本】\n第11章',
    '【后段样本】\n第20章',
  ])
  expect(context.topKeywords).toEqual(expect.arrayContaining(['林黛玉', '码头']))
  expect(context.topKeywords).not.toContain('他们')
  expect(context.analysisChunks.at(-1)).toMatchObject({ id: 'chunk-20', label: '结尾 20/20', order: 8 })
  await expect(extractReferenceNovelContextFromText(' \n', source)).rejects.toThrow('没有可用正文')
})

test('a text without headings is packed by paragraphs, and only chunks cut a long one', () => {
  expect(lengths(splitChapters(filled(1500, 1200, 100, 5000, 1).join('\n')))).toEqual([1500, 1302, 5000, 1])
  expect(lengths(mergeSectionsIntoChunks(filled(10, 20, 6500, 5)))).toEqual([32, 6000, 500, 5])
})

test('the metrics', () => {
  const values = computeMetrics(`林晚：走！\n${'字'.repeat(994)}。`, []).map(({ value }) => value)
  expect(values).toEqual(['1,000 字', '1 段/章', '500.0 字/句', '50%', '50%', '每千字 1.0 个'])
})

test('what is no keyword', () => {
  expect(['哈哈哈哈', '这个人', '12', 'ab', '第三章', '说道', 'K1000'].filter(isValidKeywordCandidate)).toEqual([
    'K1000',
  ])
  expect(selectDistinctKeywords(['林黛玉', '黛玉', '码头', '灯船'], 2)).toEqual(['林黛玉', '码头'])
})

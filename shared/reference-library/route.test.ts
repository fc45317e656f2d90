import { nameNumberedChapters } from '@shared/transfer/bare-headings'
import { describe, expect, it } from 'vitest'

import { countScreenplayMarkers, hasScreenplayMarkers, inferReferenceRoute } from './route'

const SCENES = '1-1 日 内 渡口\n1 - 2 夜外 长街\n2-1 内 米铺'

it.each([
  [SCENES, 3],
  [`1-1 日 内 ${'长'.repeat(24)}\n1-1 昏 内 堂屋\n　1-1 日 内`, 0],
  ['第1集 第 2 集 第３集 第3集 第4集', 2],
  ['△镜1 △ 镜 2 镜3 △ 推门', 2],
  ['“沈砚vo : 走。PHOTOS：一', 1],
  ['沈砚（压低声音）：走。\n林晚 OS：好。\n', 1 + 1],
  ['甲：一\n乙：二\n丙：三\n丁：四', 2],
  [`${'长'.repeat(19)}：不是人名`, 0],
  [`第1集 第2集\n人物：沈砚\n△镜1 △镜2 △镜3 △镜4\n甲OS：\n乙VO：\n丙：\n${SCENES}`, 13],
])('counts the marks of a script (%#)', (text, score) => {
  expect(countScreenplayMarkers(text)).toBe(score)
})

describe('the route', () => {
  const novel = (length: number) => '字 \n'.repeat(length)

  it.each([
    ['', undefined, 'prose novel-short novel-short-v1'],
    [novel(14_999), 'auto', 'prose novel-short novel-short-v1'],
    [novel(15_000), 'auto', 'prose novel-short novel-short-v1 文本约 15000 字'],
    [novel(20_000), '长篇', 'prose novel-short novel-short-v1 文本约 20000 字'],
    [novel(20_001), 'auto', 'prose novel-long novel-long-v1'],
    [novel(15_000), 'novel-short', 'prose novel-short novel-short-v1'],
    [SCENES, 'auto', 'screenplay short-drama screenplay-v1'],
    [SCENES, 'novel-long', 'screenplay novel-long novel-long-v1'],
    ['雨停了。', 'screenplay', 'screenplay screenplay screenplay-v1'],
  ])('follows the request, then the text (%#)', (sourceText, requestedWorkKind, expected) => {
    const { sourceForm, workKind, contractVersion, warnings } = inferReferenceRoute({ sourceText, requestedWorkKind })
    const [warning = ''] = warnings
    expect([sourceForm, workKind, contractVersion, warning.split('，')[0]].join(' ').trim()).toBe(expected)
  })

  const page = '林黛玉推开窗。\n雨停了。\n'.repeat(200)
  const longBook = (unit: string, passage: string) =>
    Array.from({ length: 20 }, (_, index) => `第${index + 1}${unit}\n${page}${passage}`).join('')

  it.each([
    ['a novel in which people speak', longBook('章', '他说：“走。”\n这是个大人物：长老。\n'), 'novel-long'],
    ['a novel with status panels', longBook('章', '人物：林凡\n等级：3\n力量：10\n敏捷：8\n'), 'novel-long'],
    ['a novel without headings', `${page.repeat(20)}甲：一\n乙：二\n丙：三\n他在看第3集。`, 'novel-long'],
    ['a script', longBook('集', '1-1 日 内 渡口\n△他走了。\n林晚：走。\n'), 'short-drama'],
    ['a play', `人物：甲、乙\n${'甲：来了？\n乙：来了。\n他坐下。\n'.repeat(3000)}`, 'short-drama'],
  ])('of a long text is that of its whole: %s', (_, sourceText, workKind) => {
    expect(inferReferenceRoute({ sourceText }).workKind).toBe(workKind)
  })

  it('promises nothing but the text before a full deconstruction, and the light outputs after an import', () => {
    const route = (deconstructionMode: string) => inferReferenceRoute({ sourceText: SCENES, deconstructionMode })
    expect(route('full-contract')).toMatchObject({
      contractStatus: 'partial',
      primaryOutputs: { episodeMap: false, originalText: true },
    })
    expect(route('FULL-CONTRACT')).toMatchObject({
      deconstructionMode: 'quick-style',
      contractStatus: 'legacy',
      primaryOutputs: { styleProfile: true, beatUnits: true, originalText: true },
    })
  })
})

it('is done at once with an endless line of blanks or numerals', () => {
  expect(hasScreenplayMarkers(' '.repeat(120_000))).toBe(false)
  expect(countScreenplayMarkers(`1-1${' '.repeat(120_000)}`)).toBe(0)
  expect(nameNumberedChapters('一'.repeat(120_000))).toHaveLength(120_000)
})

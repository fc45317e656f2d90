import { expect, test } from 'vitest'
import { lastingIgnored, withoutIgnored } from './ignored-cards'
import type { ShortDramaReviewResult } from './results'
import type { ShortDramaReviewFinding } from './types'

const TEXT = '林晚：你来晚了十年。\n周衡：走吧。\n△船夫收起跳板。\n林晚：走吧。\n△灯象月亮，挂再船头。'

const TYPOS = { category: 'typo', sourceText: '灯象月亮，挂再船头。' } as const

const aCard = (id: string, fields: Partial<ShortDramaReviewFinding>): ShortDramaReviewFinding => ({
  id,
  severity: 'warning',
  category: 'dialogue',
  kind: 'replace',
  status: 'pending',
  title: id,
  explanation: id,
  sourceText: '你来晚了十年。',
  replacementText: id,
  prefixText: '',
  suffixText: '',
  locationHint: '',
  ...fields,
})

test('what the author has ignored makes no card again, whatever the model calls it', () => {
  const second = { sourceText: '走吧。', prefixText: '林晚：', suffixText: '' }
  const ignored = [
    aCard('太直白', { status: 'ignored' }),
    aCard('重复', { ...second, status: 'ignored' }),
    aCard('错字', { ...TYPOS, replacementText: '灯像月亮，挂再船头。', status: 'ignored' }),
    aCard('旧句', { sourceText: '已经改掉的一句。', status: 'ignored' }),
  ]
  const found = {
    again: aCard('台词过于直接', { sourceText: '你来晚了十年' }),
    againElsewhere: aCard('与上句相同', second),
    firstOfTwo: aCard('语气太平', { ...second, prefixText: '周衡：', suffixText: '' }),
    otherFault: aCard('年份不对', { category: 'continuity' }),
    otherTypo: aCard('另一个错字', { ...TYPOS, replacementText: '灯象月亮，挂在船头。' }),
  }
  const review = { qualityStatus: 'needs-revision' as const, dimensionScores: [], truncated: false }
  const resultOf = (...findings: ShortDramaReviewFinding[]): ShortDramaReviewResult => ({
    review: { ...review, findings },
    auditEvents: [],
    checks: [],
  })
  const left = withoutIgnored(TEXT, resultOf(...Object.values(found)), ignored)
  expect(left.review).toEqual({ ...review, findings: [found.firstOfTwo, found.otherFault, found.otherTypo] })
  expect(left.auditEvents.map(({ title }) => title)).toEqual(['台词过于直接', '与上句相同'])
  expect(withoutIgnored(TEXT, resultOf(found.again), ignored).review.qualityStatus).toBe('pass')
  expect(lastingIgnored(TEXT, ignored)).toEqual(ignored.slice(0, 3))
})

import { expect, it } from 'vitest'
import { mergedBody } from './merged-body'

const body = (...lines: string[]) => lines.map((line) => `<p>${line}</p>`).join('')
const base = body('甲', '乙', '丙')
const LIST = '<ul><li><p>子</p></li><li><p>丑</p></li></ul>'

it.each<[string, string, string, string, string?]>([
  ['other paragraphs', body('甲', '新', '丙'), body('甲一', '乙', '丙', '丁'), body('甲一', '新', '丙', '丁')],
  ['next to each other', body('甲', '丙'), body('甲', '乙', '丙一'), body('甲', '丙一')],
  [
    'both at the end',
    body('甲', '乙', '丙', '续'),
    body('甲', '乙', '丙一', '丁'),
    body('甲', '乙', '丙一', '丁', '续'),
  ],
  ['the same once more', body('新', '乙', '丙', '续'), body('甲', '乙', '丙', '续'), body('新', '乙', '丙', '续')],
  ['one paragraph', body('新', '乙', '改'), body('甲', '乙', '丙一'), body('新', '乙', '丙一'), body('甲', '乙', '改')],
  ['what was removed', body('甲'), body('甲', '乙', '丁', '丙'), body('甲', '乙', '丁', '丙'), body('甲', '丁')],
  [
    'a paragraph behind which somebody wrote on',
    body('甲', '乙', '灯灭了。'),
    body('新', '乙', '前', '丙一', '丁', '戊'),
    body('新', '乙', '前', '丙一', '丁', '戊'),
    body('新', '乙', '前', '灯灭了。', '丁', '戊'),
  ],
  ['a list', `${body('甲', '乙')}${LIST}`, body('甲<br>一', '乙', '丙'), `${body('甲<br>一', '乙')}${LIST}`],
])('merges edits of %s', (_what, own, now, text, contested) => {
  const merged = mergedBody({ base, own }, now)
  expect([merged?.text, merged?.contested?.text]).toEqual([text, contested])
})

it('takes a list as one, and a plain body as its lines', () => {
  const [own, now] = [LIST.replace('子', '寅'), LIST.replace('丑', '卯')]
  expect(mergedBody({ base: LIST, own }, now)).toEqual({
    text: now,
    editCount: 0,
    contested: { text: own, editCount: 1 },
  })
  expect(mergedBody({ base: '甲\n乙', own: body('甲', '新') }, '甲一\n乙')).toEqual({
    text: body('甲一', '新'),
    editCount: 1,
  })
})

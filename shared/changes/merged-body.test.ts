import { expect, it } from 'vitest'
import { mergedBody, otherVersion } from './merged-body'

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
  [
    'one paragraph',
    body('新', '乙', '改'),
    body('甲', '乙', '丙一'),
    body('新', '乙', '丙一'),
    body('甲', '乙', '改一'),
  ],
  [
    'one paragraph among its neighbours',
    body('新', '改', '换。'),
    body('甲', '大乙', '丙'),
    body('新', '大乙', '换。'),
    body('甲', '大改', '丙'),
  ],
  ['what was removed', body('甲'), body('甲', '乙', '丁', '丙'), body('甲', '乙', '丁', '丙'), body('甲', '丁')],
  [
    'a paragraph behind which somebody wrote on',
    body('甲', '乙', '灯灭了。'),
    body('新', '乙', '前', '丙一', '丁', '戊'),
    body('新', '乙', '前', '丙一', '丁', '戊'),
    body('新', '乙', '前', '灯灭了。一', '丁', '戊'),
  ],
  ['a list', `${body('甲', '乙')}${LIST}`, body('甲<br>一', '乙', '丙'), `${body('甲<br>一', '乙')}${LIST}`],
])('merges edits of %s', (_what, own, now, text, contested) => {
  const merged = mergedBody({ base, own }, now)
  expect([merged?.text, merged?.contested?.text]).toEqual([text, contested])
})

it.each<[string, string, string, string?, string?]>([
  ['灯灭了。', '灯还亮着。', '灯灭了。没有人说话。', '灯还亮着。没有人说话。'],
  ['灯灭了。', '火还亮着！', '风停了。灯灭了。没有人说话。', '风停了。火还亮着！没有人说话。'],
  [
    '他走进房间，没有看她。',
    '他冲进房间，没有看她。',
    '他走进房间，没有看<em>林晚</em>。',
    '他冲进房间，没有看<em>林晚</em>。',
  ],
  ['灯灭了。', '灯还亮着。', '灯灭了。没有人说话。</p><p>天亮了。', '灯还亮着。没有人说话。</p><p>天亮了。'],
  ['灯灭了。雨停了。', '灯亮了。雨停了。', '灯亮了。雨还在下。', '灯亮了。雨还在下。'],
  ['灯灭了。', '灯还亮着。', '灯熄了。'],
  ['灯灭了。', '灯还亮着。', '灯灭了，没有人说话。', undefined, '灯还亮着，没有人说话。'],
  ['他慢慢地走进房间。', '他缓步踏入屋内。', '他慢慢地走进大房间。'],
  ['雨停了，灯灭了。', '<strong>雨停</strong>了，灯灭了。', '雨停了，<em>灯灭</em>了。'],
])('in "%s", "%s" and "%s" both stay where they do not meet', (before, own, now, both, contested = own) => {
  const merged = mergedBody({ base: body(before), own: body(own) }, body(now))
  expect([merged?.text, merged?.contested?.text]).toEqual(both ? [body(both), undefined] : [body(now), body(contested)])
})

it('merges the entries of a list, and a plain body as its lines', () => {
  const [own, now] = [LIST.replace('子', '寅'), LIST.replace('丑', '卯')]
  expect(mergedBody({ base: LIST, own }, now)).toEqual({ text: now.replace('子', '寅'), editCount: 1 })
  expect(mergedBody({ base: '甲\n乙', own: body('甲', '新') }, '甲一\n乙')).toEqual({
    text: body('甲一', '新'),
    editCount: 1,
  })
})

it.each<[string, string, string | string[], string | string[], (string | string[])?]>([
  ['a continuation', '甲乙丙旧', '甲乙丙新末', '甲乙丙旧'],
  ['one in another place', '甲旧乙丙', '甲乙丙新', '甲旧乙丙'],
  ['a continuation that the chosen one has polished with the rest', '甲乙丙旧末', '子丑寅新终', '子丑寅旧末'],
  ['nothing where the rest has been polished into more paragraphs', '甲乙丙旧', '子丑寅卯新', '子丑寅卯新'],
  ['a single polished paragraph', '甲旧丙', '子新寅', '子旧寅'],
  ['a polish, and what it alone has added', '甲旧丙末', '甲新丙', '甲旧丙末', '甲新丙末'],
  ['what the chosen one has left alone', '旧乙丙', '甲乙新', '旧乙新', '旧乙新'],
  ['what it has divided elsewhere', '甲乙旧末', '新始乙丙', '新始乙旧末'],
  ['a continuation that repeats a paragraph of the text', '甲乙丙旧乙末', '甲乙丙新始终', '甲乙丙旧乙末'],
  ['all of itself where it has joined paragraphs', '旧丙', '新始终', '旧丙'],
  ['nothing that the chosen one has joined with the text', '甲乙丙旧', ['甲', '乙', '丙旧'], ['甲', '乙', '丙旧']],
])('another version brings %s', (_what, own, chosen, instead, beside = chosen) => {
  const [text, other, standing] = ['甲乙丙', own, chosen].map((lines) => body(...lines)) as [string, string, string]
  expect(otherVersion({ base: text, own: other }, standing)).toEqual({
    beside: body(...beside),
    instead: body(...instead),
  })
})

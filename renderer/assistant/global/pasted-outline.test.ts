import { parseEpisodeOutlineDocument } from '@shared/reference-library/episode-outline'
import { readOutline } from '@shared/transfer/outline-units'
import { expect, test } from 'vitest'
import { buildRawEpisodeOutlineProposal, parseRawEpisodeOutlineCreates } from './episode-import'

test('a pasted stage stands above its first episode, and all is kept but a last word to the assistant', () => {
  const pasted =
    '导入集纲：\n第一阶段：退婚\n第1集：退婚\n她走了。\n第二阶段：掉马（第2-3集）\n顾沉的身份曝光。\n第2集：年会\n他来了。\n第3集：出走\n她走了。\n\n她对我笑了。\n\n以上就是全部，导入后帮我看看节奏'
  const { outlineCreates } = buildRawEpisodeOutlineProposal(parseRawEpisodeOutlineCreates(pasted), [])
  expect(outlineCreates).toMatchObject([
    { summary: '第一阶段：退婚\n第1集：退婚\n她走了。', conflict: '她走了' },
    { summary: '第二阶段：掉马（第2-3集）\n顾沉的身份曝光。\n第2集：年会\n他来了。', conflict: '他来了' },
    { summary: '第3集：出走\n她走了。\n\n她对我笑了。' },
  ])
})

test.each([
  ['帮我把这份大纲导进去，谢谢', true],
  ['把上面的内容导入集纲吧', true],
  ['帮我保存这封信，她把信交给船夫。', false],
  ['麻烦您导入', true],
  ['请把以上集纲存到项目里', true],
  ['谢谢！', true],
  ['帮我的人是他。', false],
  ['把指纹录入系统，门开了。', false],
  ['请帖寄到了沈家。', false],
])('below a pasted outline, “%s” is said to the assistant: %s', (last, isAsked) => {
  const [, { summary } = {}] = parseRawEpisodeOutlineCreates(`第1集：退婚\n她走了。\n第2集：真名\n他来了。\n\n${last}`)
  expect(summary?.includes(last)).toBe(!isAsked)
})

/** `@` stands for a name that no other line has, `%` for a count, `$` for its numeral and `~` for a range of episodes. */
const ABOVE = [
  ...['🎬《@》分集大纲', '【@】', '**@大纲**', '一句话：@。', '主要人物\n@：记者。\n@：医生。', '■ @', '一、@\n二、@'],
  ...['# @', '一、付费点设计\n第2集：@\n二、分集大纲', '全@集，每集两分钟。'],
]
const GROUPS = [
  ...['', '第%阶段：@', '第$幕 @', '第$部分 @', '$、@（~集）', '$、@', '@篇', '## @', '## 第%部分 @', '【第$阶段 @】'],
  ...[
    '**第$阶段：@**',
    '阶段$：@',
    '第~集：@',
    '第$卷 @',
    '@（第~集）',
    '【@（~集）】',
    '🔥 第$季 @',
    '📌 $、@（~集）',
  ],
]
const HEADINGS = ['第%集：@', '**第%集：@**', '### 第%集 @', '【第%集】@', '- 第%集：@', '第%集《@》']
const PLOTS = [
  ...['@', '@。', '@\n\n@', '💰 @', '💰 第一个付费点\n@', '【付费卡点】\n@', '【@】', '**@**', '■ 剧情：@。', '#### @'],
  ...[
    '第二天，@。',
    '第一幕：@\n第二幕：@',
    '一、@\n二、@',
    '3. @',
    '第1集的@',
    '付费点：@',
    '付费点\n@',
    '★ @',
    '> @',
    '---',
  ],
]
const NOTES = [
  '',
  '付费点设计\n@。',
  '## 人物小传\n@：记者。',
  '全剧付费点\n第1集：@\n第2集：@',
  '【伏笔汇总】\n@\n\n@',
]

const namesIn = (text: string) => [...new Set(text.match(/[\u3400-\u4dbf]/g))].join('')

test('whatever its lines look like, no door loses one of a plan, or tells it of another episode', () => {
  let seed = 20261231
  const below = (bound: number) => (seed = (seed * 48271) % 2147483647) % bound
  const pick = (forms: readonly string[]) => forms[below(forms.length)] ?? ''
  for (let run = 0; run < 500; run++) {
    let named = 0
    const name = (form: string, count = 0, first = 0, last = 0) =>
      form
        .replace(/@/g, () => String.fromCodePoint(0x3400 + named++))
        .replaceAll('%', `${count}`)
        .replaceAll('$', '一二三四五'.charAt(count - 1))
        .replaceAll('~', `${first}-${last}`)
    const [group, heading, above] = [pick(GROUPS), pick(HEADINGS), name(pick(ABOVE))]
    // Where 一、 counts groups, beats that do so as well are no more than a doubt.
    const plotForms = PLOTS.filter((form) => !/[$][、幕]/.test(group) || !/^一、|第一幕/.test(form))
    const size = 4 + below(2)
    // 一、 alone heads a part of a proposal.
    const least = /^(?:## |[$]、|)@/.test(group) ? 2 : 1
    const episodes = Array.from({ length: size * (least + below(2)) }, (_, at) => {
      const opened = at % size === 0 ? `${group}${['', '\n@。'][below(group ? 2 : 1)]}` : ''
      return {
        group: name(opened, at / size + 1, at + 1, at + size),
        text: [heading, ...Array.from({ length: below(4) }, () => pick(plotForms))]
          .map((form) => name(form, at + 1))
          .join('\n'),
      }
    })
    const notes = name(pick(NOTES))
    const plots = episodes.map(({ text }) => namesIn(text))
    const told = episodes.map(({ group, text }) => namesIn(group + text))
    const text = [above, ...episodes.flatMap(({ group, text }) => [group, text]), notes].join(pick(['\n', '\n\n']))

    const { preface, volumes, units } = readOutline(text, 'short-drama')
    expect(
      units.map(({ title, content }) => namesIn(title + content)),
      text,
    ).toEqual(plots)
    const others = namesIn(preface + volumes.map(({ title, introduction }) => title + introduction).join(''))
    // The title of the file tells nothing.
    const title = /^.*大纲\**$/.test(above) ? namesIn(above) : ''
    expect([...others, ...title, ...plots.join('')].sort().join('')).toBe(namesIn(text))
    const pasted = parseRawEpisodeOutlineCreates(text).map(({ summary }) => namesIn(summary))
    expect(pasted, text).toEqual(told.with(-1, told.at(-1) + namesIn(notes)))
    const stored = parseEpisodeOutlineDocument(text).map(({ content }) => namesIn(content))
    expect(stored, text).toEqual(pasted.with(0, namesIn(above) + pasted[0]))
  }
})

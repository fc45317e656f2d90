import { expect, test } from 'vitest'
import { parseRawEpisodeOutlineCreates } from './episode-import'

test('a pasted episode keeps its own plot alone', () => {
  const pasted =
    '导入集纲：\n第一阶段：退婚\n第1集：退婚\n她走了。\n第二阶段：掉马（第2-3集）\n顾沉的身份曝光。\n第2集：年会\n他来了。\n第3集：出走\n她走了。\n\n以上就是全部，导入后帮我看看节奏'
  expect(parseRawEpisodeOutlineCreates(pasted).map(({ summary }) => summary)).toEqual([
    '第1集：退婚\n她走了。',
    '第2集：年会\n他来了。',
    '第3集：出走\n她走了。',
  ])
})

test('what is parted by blank lines loses none of its plot', () => {
  const pasted = '导入集纲：\n第1集：退婚\n她走了。\n\n第2集：大结局\n他追到车站。\n\n她没有回头。'
  expect(parseRawEpisodeOutlineCreates(pasted).at(-1)?.summary).toBe('第2集：大结局\n他追到车站。\n\n她没有回头。')
})

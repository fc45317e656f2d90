import { expect, test } from 'vitest'
import { detectSourceFormat, formatDetectionBlock } from './source-format'

const repeated = (line: string, count: number) => Array(count).fill(line).join('\n')

test.each([
  ['', 'prose low 0'],
  ['第1集：重生', 'prose low 3.3'],
  [repeated('他说：走吧', 28), 'prose medium 7'],
  [repeated('他说：走吧', 200), 'screenplay medium 12'],
  [`第1集\n人物：甲\n${repeated('△ 推门', 3)}\n甲：一\n乙（低声）：二\n丙OS：三`, 'screenplay medium 7.8'],
  [repeated('1-1 渡口', 4), 'screenplay medium 12'],
  [`第1集\n第2集\n1-1 渡口\n2－1 渡口\n人物：甲\n${repeated('△ 推门', 10)}`, 'screenplay high 19'],
  [repeated('第三集团军到了', 9), 'prose low 0'],
])('tells a screenplay from prose (%#)', (text, expected) => {
  const { format, confidence, score } = detectSourceFormat(text)
  expect(`${format} ${confidence} ${score}`).toBe(expected)
})

test('the counts stand in the prompt with lines that show them', () => {
  const text = `第1集\r\n人物：甲\n△ ${'推'.repeat(90)}\n甲（VO）：走。\n 【下集预告】\n【下集预告】\n【闪回】\n【字幕：三年后】`
  const block = formatDetectionBlock(detectSourceFormat(text))
  for (const line of ['特殊标记行：4', '闪回标记：1', '字幕卡：1', '旧钩子/预告标签：1', 'OS/VO占台词比例：100.0%']) {
    expect(block).toContain(`- ${line}\n`)
  }
  expect(block).toContain(
    '台词/动作行比：1.00:1\n- 平均台词行长度：8字\n- 平均动作行长度：92字\n\n格式证据样例：\n- 第1集\n',
  )
  expect(block).toContain(`- △ ${'推'.repeat(78)}\n- 甲（VO）：走。`)
  expect(
    formatDetectionBlock(detectSourceFormat('')).endsWith(
      '台词/动作行比：0:1\n- 平均台词行长度：0字\n- 平均动作行长度：0字\n\n格式证据样例：\n- 暂无明显格式证据',
    ),
  ).toBe(true)
})

test('a text whose brackets are never closed holds up nobody', () => {
  const text = ['甲：（OS', '【闪回', '【字幕\n'].map((part) => part.repeat(10_000)).join('\n')
  expect(detectSourceFormat(text).format).toBe('prose')
})

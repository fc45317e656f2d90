import { expect, it } from 'vitest'
import { readUnitTitle } from './unit-titles'

it.each([
  ['第十二章：归航', '12 章 归航'],
  ['第003話 夜航', '3 話 夜航'],
  ['第一〇五回', '105 回 '],
  ['第3章：……她走了', '3 章 ……她走了'],
  ['第0集：楔子', '0 集 楔子'],
  ['第11-20章：外门大比', '11-20 章 外门大比'],
  ['第1章-第10章 初入宗门', '1-10 章 初入宗门'],
  ['第三至第五集', '3-5 集 '],
  ['第81-81集', '81 集 '],
  ['第3章——第1回见面', '3 章 第1回见面'],
  ['第二节课', ''],
  ['回顾第9集', ''],
])('%s is read as "%s"', (title, expected) => {
  const { number, last, unit, name } = readUnitTitle(title) ?? {}
  expect(unit ? `${[number, last].filter((end) => end !== undefined).join('-')} ${unit} ${name}` : '').toBe(expected)
})

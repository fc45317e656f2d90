import { expect, test } from 'vitest'
import { findMissingField } from './refusal'

test.each([
  ['请填写场景名称和说明', { 场景名称: '客栈', 场景说明: ' ', 备注: '' }, '场景说明'],
  ['集纲标题、核心冲突和集纲正文不能为空。', { 标题: '夺船', 核心冲突: '', 集纲正文: '' }, '核心冲突'],
  ['当前项目没有资料', { 标题: '' }, undefined],
])('“%s” leads to the first empty field that it names', (reason, values, expected) => {
  const form = document.createElement('form')
  for (const [label, value] of Object.entries(values)) {
    const field = document.createElement('input')
    field.setAttribute('aria-label', label)
    field.value = value
    form.append(field)
  }
  expect(findMissingField(form, reason)?.getAttribute('aria-label')).toBe(expected)
})

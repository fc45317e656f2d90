import { expect, test } from 'vitest'
import { h, nextTick, ref } from 'vue'
import { createApp } from './create-app'

test('the interface takes the place of what stood there', () => {
  const container = document.createElement('main')
  container.textContent = '界面还没有载入。'
  createApp(() => h('p', '雾起。')).mount(container)
  expect(container.innerHTML).toBe('<p>雾起。</p>')
})

test('endless marks are found in whatever way a text comes to the page', async () => {
  const text = ref('雾起。')
  const container = document.createElement('main')
  createApp(() => [
    h('p', text.value),
    h('p', [h('b', '摘要'), text.value]),
    h('p', { innerHTML: text.value }),
    h('textarea', { value: text.value }),
    h('p', { key: text.value }, text.value),
    h('p', '雾起。'),
  ]).mount(container)
  const found = () => [...container.children].map((element) => element.hasAttribute('data-endless-marks'))
  expect(found()).toEqual([false, false, false, false, false, false])
  text.value = `雾起${'。'.repeat(5000)}`
  await nextTick()
  expect(found()).toEqual([true, true, true, true, true, false])
})

test('a field that is rendered anew keeps the letters of an input method, and takes another text', async () => {
  const text = ref('左臂')
  const others = ref(0)
  const container = document.createElement('main')
  createApp(() => h('textarea', { value: text.value, rows: others.value })).mount(container)
  const field = container.querySelector('textarea')!
  document.body.append(container)
  field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }))
  field.value = '左臂chan'
  others.value++
  await nextTick()
  expect(field.value).toBe('左臂chan')
  text.value = '右臂'
  await nextTick()
  expect(field.value).toBe('右臂')
  field.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }))
  field.value = '右臂缠'
  others.value++
  await nextTick()
  expect(field.value).toBe('右臂')
})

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

import { waitUntil } from '@tests/waits'
import { NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, ref } from 'vue'
import { tellCutPastes } from './cut-pastes'
import NumberField from './NumberField.vue'
import TagsInput from './TagsInput.vue'

test('a number is taken as people write it by the click that leaves its field, and what is not taken is told', async () => {
  const episodes = ref<number | null>(1)
  const field = () =>
    h(NumberField, {
      value: episodes.value,
      'onUpdate:value': (typed?: number | null) => (episodes.value = typed ?? null),
      max: 60,
    })
  const app = createApp(() => h(NMessageProvider, field))
  const page = document.body.appendChild(document.createElement('main'))
  app.mount(page)
  onTestFinished(() => app.unmount())
  const input = page.querySelector('input')!
  function typeAndLeave(text: string): number | null {
    input.dispatchEvent(new FocusEvent('focus'))
    input.value = text
    input.dispatchEvent(new Event('input'))
    input.dispatchEvent(new FocusEvent('blur'))
    return episodes.value
  }

  expect(['１２', '十三', '第14集', '2.5'].map(typeAndLeave)).toEqual([12, 13, 14, 2.5])
  expect(document.body.textContent).not.toContain('这里不能填')
  const start = page.appendChild(document.createElement('button'))
  const started: unknown[] = []
  start.onclick = () => started.push(episodes.value)
  expect(typeAndLeave('3-5')).toBe(2.5)
  start.click()
  expect(started).toEqual([])
  start.click()
  expect(started).toEqual([2.5])
  await waitUntil(() => document.body.textContent.includes('这里不能填“3-5”，现在是 2.5'))
  expect(typeAndLeave('八十')).toBe(60)
  await waitUntil(() => document.body.textContent.includes('这里不能填“八十”，现在是 60'))
})

test('a column of names that is pasted becomes one tag each', () => {
  const aliases = ref(['晚儿'])
  const field = () =>
    h(TagsInput, {
      label: '别名',
      modelValue: aliases.value,
      'onUpdate:modelValue': (typed: string[]) => (aliases.value = typed),
    })
  const app = createApp(field)
  const page = document.body.appendChild(document.createElement('main'))
  app.mount(page)
  onTestFinished(() => app.unmount())
  const clipboardData = { getData: () => '阿晚\r\n林\u200b姑娘\r\n' }
  page.querySelector('input')?.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), { clipboardData }))
  expect(aliases.value).toEqual(['晚儿', '阿晚', '林姑娘'])
})

test('whoever pastes more than a field holds hears of it', () => {
  const warning = vi.fn()
  tellCutPastes({ warning })
  const field = document.body.appendChild(document.createElement('textarea'))
  field.maxLength = 10
  field.value = '雨夜的渡口'
  const paste = (data: string) =>
    field.dispatchEvent(new InputEvent('beforeinput', { inputType: 'insertFromPaste', data, bubbles: true }))
  field.setSelectionRange(0, 2)
  paste('只剩一条\r\n船。')
  expect(warning).not.toHaveBeenCalled()
  field.setSelectionRange(5, 5)
  paste('只剩一条船。')
  expect(warning.mock.calls).toEqual([['这里最多 10 字，粘贴的内容少了最后 1 字']])
})

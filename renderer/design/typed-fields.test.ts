import { waitUntil } from '@tests/waits'
import { NButton, NDialogProvider, NInput, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import { tellCutPastes } from './cut-pastes'
import NumberField from './NumberField.vue'
import StudioDialog from './StudioDialog.vue'
import TagsInput from './TagsInput.vue'

test('a number is taken as people write it by the click that leaves its field, and what is not taken is told', async () => {
  const episodes = ref<number | null>(1)
  const field = () =>
    h(NumberField, {
      value: episodes.value,
      'onUpdate:value': (typed?: number | null) => (episodes.value = typed ?? null),
      max: 60,
    })
  const pressed: unknown[] = []
  const buttons = () => [
    h(NButton, { type: 'primary', onClick: () => pressed.push(episodes.value) }, () => '开始'),
    h(NButton, { onClick: () => pressed.push('取消') }, () => '取消'),
  ]
  const app = createApp(() =>
    h('form', { onKeydown: ({ key }: KeyboardEvent) => pressed.push(key) }, [h(NMessageProvider, field), buttons()]),
  )
  const page = document.body.appendChild(document.createElement('main'))
  app.mount(page)
  onTestFinished(() => app.unmount())
  const input = page.querySelector('input')!
  const [start, cancel] = page.querySelectorAll<HTMLElement>('form > button')
  function type(text: string): void {
    input.dispatchEvent(new FocusEvent('focus'))
    input.value = text
    input.dispatchEvent(new Event('input'))
  }
  function typeAndLeave(text: string): number | null {
    type(text)
    input.dispatchEvent(new FocusEvent('blur'))
    return episodes.value
  }

  expect(['１２', '十三', '第14集', '2.5'].map(typeAndLeave)).toEqual([12, 13, 14, 2.5])
  expect(document.body.textContent).not.toContain('这里不能填')
  expect(typeAndLeave('3-5')).toBe(2.5)
  start?.click()
  expect(pressed).toEqual([])
  start?.click()
  typeAndLeave('3-5')
  cancel?.click()
  expect(pressed.splice(0)).toEqual([2.5, '取消'])
  await waitUntil(() => document.body.textContent.includes('这里不能填“3-5”，现在是 2.5'))
  expect(typeAndLeave('八十')).toBe(60)
  await waitUntil(() => document.body.textContent.includes('这里不能填“八十”，现在是 60'))

  const pressEnter = () =>
    input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true, cancelable: true }))
  type('7-9')
  expect([pressEnter(), pressEnter(), pressed]).toEqual([false, false, []])
  input.dispatchEvent(new FocusEvent('blur'))
  start?.click()
  expect(pressed).toEqual([])
  type('十二')
  pressEnter()
  expect([episodes.value, pressed]).toEqual([12, ['Enter']])
})

test('a dialog asks before it drops words, and not about a number', async () => {
  const isShown = ref(true)
  const dialog = () =>
    h(
      StudioDialog,
      { title: '生成剧本', show: isShown.value, 'onUpdate:show': (show: boolean) => (isShown.value = show) },
      {
        default: () => h('form', [h(NumberField, { value: 1 }), h(NInput, { type: 'textarea' })]),
        actions: ({ leave }: { leave: () => void }) => h('button', { id: 'leave', onClick: leave }),
      },
    )
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, dialog)))
  app.mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  async function typeAndLeave(field: string): Promise<void> {
    isShown.value = true
    await waitUntil(() => document.querySelector(`form ${field}`) !== null)
    document.querySelector(`form ${field}`)?.dispatchEvent(new Event('input', { bubbles: true }))
    document.getElementById('leave')?.click()
    await nextTick()
  }
  await typeAndLeave('input')
  expect(isShown.value).toBe(false)
  await typeAndLeave('textarea')
  expect(isShown.value).toBe(true)
  await waitUntil(() => document.body.textContent.includes('放弃填写的内容？'))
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

import { expect, test } from 'vitest'
import { ignoreStrayPresses } from './stray-presses'

test('a double click deletes one row, goes on by one step, and leaves open what it opens', () => {
  ignoreStrayPresses()
  const press = (button: Element | null, detail: number) =>
    button?.dispatchEvent(new MouseEvent('click', { detail, bubbles: true, cancelable: true }))
  const list = document.body.appendChild(document.createElement('ul'))
  list.innerHTML = '<li><button>删除</button></li>'.repeat(3)
  for (const button of list.querySelectorAll('button')) button.onclick = () => button.closest('li')?.remove()
  for (const detail of [1, 2]) press(list.querySelector('button'), detail)
  expect(list.children).toHaveLength(2)

  const form = document.body.appendChild(document.createElement('form'))
  form.innerHTML = '<button>下一步</button>'
  let step = 1
  form.onsubmit = (event) => {
    event.preventDefault()
    step += 1
  }
  for (const detail of [1, 2, 1]) press(form.querySelector('button'), detail)
  expect(step).toBe(3)

  const menu = document.body.appendChild(document.createElement('button'))
  menu.ariaHasPopup = 'menu'
  let isOpen = false
  menu.onclick = () => (isOpen = !isOpen)
  for (const detail of [1, 2]) press(menu, detail)
  expect(isOpen).toBe(true)
})

test('one press too long or too many never stops what it has started, or starts it again', () => {
  ignoreStrayPresses()
  const button = document.body.appendChild(document.createElement('button'))
  const done: string[] = []
  button.textContent = '生成'
  button.onclick = () => {
    done.push(button.textContent)
    button.textContent = button.textContent === '生成' ? '停止' : '生成'
  }
  const click = (detail: number) => button.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  for (const detail of [1, 2, 3, 1, 2]) click(detail)
  expect(done).toEqual(['生成', '停止'])

  const text = document.body.appendChild(document.createElement('textarea'))
  const isTaken = (target: Element, init: KeyboardEventInit) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...init }))
  expect(isTaken(button, {})).toBe(true)
  expect(isTaken(button, { repeat: true })).toBe(false)
  expect(isTaken(text, { repeat: true })).toBe(true)
  expect(isTaken(text, { repeat: true, ctrlKey: true })).toBe(false)
})

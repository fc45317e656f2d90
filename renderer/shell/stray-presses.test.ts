import { expect, test } from 'vitest'
import { ignoreStrayPresses } from './stray-presses'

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

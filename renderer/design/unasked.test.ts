import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { openSigned, useTurn } from './unasked'

const text = document.createElement('textarea')
let scope = effectScope()
const press = (key: string) => text.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))

function aDialog(title: string) {
  const isWanted = ref(false)
  const turn = scope.run(() =>
    useTurn(
      () => title,
      () => isWanted.value,
    ),
  )!
  return { turn, open: () => (isWanted.value = true) }
}

beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
  document.body.append(text)
  text.focus()
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

test('a question about a message comes at once where Enter sends it', () => {
  const [late, sent] = ['伏笔', '降低 AI 感？'].map(aDialog)
  press('Enter')
  late!.open()
  expect(late!.turn.isShown).toBe(false)
  text.enterKeyHint = 'send'
  press('Enter')
  sent!.open()
  expect(sent!.turn).toMatchObject({ isShown: true, isBeside: false })
  text.enterKeyHint = ''
})

test('keys belong to the dialog on top, and a step back is asked about at once', async () => {
  const [late, other, leaving] = ['伏笔', '摘要', '离开这一页？'].map(aDialog)
  press('a')
  late!.open()
  other!.open()
  await vi.advanceTimersByTimeAsync(2500)
  expect([late!.turn, other!.turn]).toMatchObject([{ isBeside: true }, { isShown: false, isSigned: true }])

  openSigned(other!.turn)
  expect(other!.turn).toMatchObject({ isShown: true, isBeside: false })
  expect(late!.turn).toMatchObject({ isShown: false, isSigned: true })
  press('Escape')
  expect(other!.turn.isShown).toBe(true)

  press('a')
  window.dispatchEvent(new PopStateEvent('popstate'))
  leaving!.open()
  expect(leaving!.turn).toMatchObject({ isShown: true, isBeside: false })
})

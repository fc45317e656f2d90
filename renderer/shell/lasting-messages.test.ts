import type { MessageOptions, useMessage } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { VNode } from 'vue'
import { keepUntilRead } from './lasting-messages'

test('what ended while the author was away is still shown on return, and stays as long as it takes to read', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const ended: string[] = []
  const closable: string[] = []
  const show = (content: string | (() => VNode), options: MessageOptions) => {
    const text = typeof content === 'string' ? content : String(content().children)
    if (options.closable) closable.push(text)
    return { destroy: () => ended.push(text) }
  }
  const messages = { error: show, success: show, warning: show } as unknown as ReturnType<typeof useMessage>
  keepUntilRead(messages)
  const long = '模型服务不接受密钥。'.repeat(10)
  const sources = '《长篇网文写作》'.repeat(9)
  messages.error('短')
  messages.success('图片已补齐')
  messages.success(sources)
  messages.warning(long)
  messages.error('留着', { duration: 0 })
  vi.advanceTimersByTime(3_600_000)
  expect(ended).toEqual([])
  document.dispatchEvent(new Event('pointermove'))
  vi.advanceTimersByTime(10_000)
  expect(ended).toEqual(['短', '图片已补齐'])
  vi.runAllTimers()
  expect(ended).toEqual(['短', '图片已补齐', sources, long])
  expect(closable).toEqual([sources, long])
})

test('what is told again is shown once', () => {
  const shown = new Set<number>()
  let count = 0
  const show = () => {
    const id = ++count
    shown.add(id)
    return { destroy: () => shown.delete(id) }
  }
  const messages = { error: show, success: show, warning: show } as unknown as ReturnType<typeof useMessage>
  keepUntilRead(messages)
  messages.warning('同步失败', { duration: 0 })
  messages.warning('余额不足', { duration: 0 })
  messages.warning('同步失败', { duration: 0 })
  expect([...shown]).toEqual([2, 3])
})

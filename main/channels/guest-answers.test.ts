import { expect, it } from 'vitest'
import { createMemoryChannels } from './memory-channels'

it('lets the canvas window ask the channels of its group, and no other', async () => {
  const channels = createMemoryChannels()
  channels.handle('recordPerformanceEvents', (events) => ({ success: true, count: events.length }))
  channels.handle('openExternalUrl', () => ({ success: true }))
  const ask = (channel: string, request: unknown) => channels.answerCanvas(channel, request, 'canvas-1')

  expect(await ask('plotvane:performance-events-record', [])).toEqual({ success: true, count: 0 })
  // A fault in a handler is answered in the envelope here too.
  expect(await ask('plotvane:performance-events-record', null)).toMatchObject({ success: false })
  const refused = { success: false, error: '砚舟画布 请求来源无效' }
  expect(await ask('plotvane:open-external-url', 'https://site.test')).toEqual(refused)
  expect(await ask('toString', {})).toEqual(refused)
})

it('lets pages of the web origin ask the channels of their group and the bare ones, and no other', async () => {
  const channels = createMemoryChannels()
  const page = { id: 'web-1', address: () => 'https://web.example/', isClosed: () => false, send: () => {} }
  const ask = (channel: string, request?: unknown) => channels.answerWebPage(channel, request, page)
  channels.handle('validateJimengLocal', () => {
    throw new Error('没有登录')
  })
  channels.handle('openExternalUrl', () => ({ success: true }))
  const stop = channels.handleBare('bare', (payload, { page, frame }) => [payload, page.address(), frame?.isMainFrame])

  expect(await ask('plotvane:jimeng-local-validate')).toEqual({ success: false, error: '没有登录' })
  expect(await ask('bare', 7)).toEqual([7, 'https://web.example/', true])
  stop()
  for (const channel of ['bare', 'plotvane:open-external-url', 'toString']) {
    await expect(ask(channel), channel).rejects.toThrow('No handler')
  }
})

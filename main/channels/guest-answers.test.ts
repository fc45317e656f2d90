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

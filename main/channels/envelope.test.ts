import { expect, it } from 'vitest'
import { createMemoryChannels } from './memory-channels'

it('keeps the secrets in a thrown error from the page', async () => {
  const channels = createMemoryChannels()
  // The runtime refuses this address with a message that quotes it whole.
  channels.handle('openExternalUrl', async (address) => {
    await fetch(address)
    return { success: true }
  })

  const answer = await channels.invoke('openExternalUrl', 'http://lin:hunter2@127.0.0.1/a.png?signature=5f3a9c')

  expect(answer).toEqual({ success: false, error: expect.stringContaining('127.0.0.1/a.png') })
  expect(JSON.stringify(answer)).not.toMatch(/hunter2|5f3a9c/)
})

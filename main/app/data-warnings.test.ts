import { createMemoryChannels } from '@main/channels/memory-channels'
import { expect, it } from 'vitest'
import { createDataWarnings } from './data-warnings'

it('an order that is lost later does not bring back what the author has read of', async () => {
  const channels = createMemoryChannels()
  const warn = createDataWarnings(channels)
  warn('lost-orders', '声音没有收到。')
  warn('unwritable', '磁盘已满。')
  await channels.invoke('dismissDataWarning', { text: '声音没有收到。' })
  warn('lost-orders', '声音没有收到。', '图片没有收到。')
  warn('unwritable', undefined)
  expect(await channels.invoke('getDataWarnings', undefined)).toMatchObject({
    result: [{ kind: 'lost-orders', text: '图片没有收到。' }],
  })
})

it('a disk that is full once more is told of once more', async () => {
  const channels = createMemoryChannels()
  const warn = createDataWarnings(channels)
  const unwritable = { kind: 'unwritable', text: '磁盘已满。' } as const
  warn(unwritable.kind, unwritable.text)
  await channels.invoke('dismissDataWarning', unwritable)
  warn(unwritable.kind, undefined)
  warn(unwritable.kind, unwritable.text)
  expect(await channels.invoke('getDataWarnings', undefined)).toMatchObject({ result: [unwritable] })
})

import { expect, it } from 'vitest'
import { failureText } from './envelope'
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

it.each([
  ['ENOSPC: no space left on device, write', '磁盘可用空间不足，请先释放一些空间后重试。'],
  ['File size (4294967296) is greater than 2 GiB', '文件太大，无法一次读取，请拆成几个较小的文件。'],
  ['fetch failed', '网络连接失败或中断，请检查网络后重试。'],
  ['raw-http ECONNRESET 127.0.0.1:80: socket hang up', '网络连接失败或中断，请检查网络后重试。'],
  [`Unexpected token '<', "<html>" is not valid JSON`, '收到的内容无法识别，请稍后重试。'],
])('puts what the author can do before the English text "%s"', async (text, advice) => {
  const channels = createMemoryChannels()
  channels.handle('openExternalUrl', () => Promise.reject(new Error(text)))
  expect(await channels.invoke('openExternalUrl', '')).toEqual({ success: false, error: `${advice}（${text}）` })
  const quoted = `没有发布。${failureText(new Error(text), '')}`
  expect(failureText(new Error(quoted), '')).toBe(quoted)
})

it('tells why the cloud was out of reach, and not how it was asked', async () => {
  const channels = createMemoryChannels()
  const cause = new TypeError('fetch failed')
  const error = Object.assign(new Error('云端请求失败（GET /a requestId=1）', { cause }), {
    code: 'CLOUD_TRANSPORT_ERROR',
  })
  channels.handle('openExternalUrl', () => Promise.reject(error))
  const answer = await channels.invoke('openExternalUrl', '')
  expect(answer).toMatchObject({ code: error.code, error: '网络连接失败或中断，请检查网络后重试。（fetch failed）' })
})

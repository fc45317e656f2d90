import { expect, test, vi } from 'vitest'
import { toWebRequest } from './backend'
import { HostEndedError } from './hosts'

test('when its host dies, a page still gets what it only reads, and gives no order twice', async () => {
  const reply = { json: [Buffer.from('{}')], savedFiles: [], changesBefore: 0 }
  async function ask(method: string, member: 'getDataWarnings' | 'generateCharacterVoice') {
    const call = vi.fn(async () => reply).mockRejectedValueOnce(new HostEndedError())
    const hosts = { of: async () => ({ call, callOnce: (_key: string) => call() }) }
    const request = { method, headers: { 'x-vq-request-id': 'r' }, query: new URLSearchParams(), body: {} }
    const exchange = { request, answer: { headers: {} } }
    const page = toWebRequest({ hosts } as never, exchange as never, {} as never)
    return page.call(member, undefined as never).then(
      () => 'answered',
      (error) => error.message,
    )
  }
  expect(await ask('GET', 'getDataWarnings')).toBe('answered')
  expect(await ask('POST', 'getDataWarnings')).toBe('answered')
  expect(await ask('POST', 'generateCharacterVoice')).toContain('已中断')
})

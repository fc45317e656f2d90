/*
 * Pins down what the cloud helpers accept, choose or refuse: service addresses, model lists,
 * billing headers and balances. The tests use literal inputs and share no state, so their order
 * does not matter.
 */
import { expect, test } from 'vitest'
import { parseCanvasBalance } from './balance'
import { billingProjectHeaders } from './headers'
import { selectPreferredDuskmereImageModel, selectPreferredDuskmereVolcengineAudioModel } from './model-choice'
import { secureServiceUrl } from './service-url'
import type { CloudModelEntry } from './types'
import { resolveWritingModel } from './writing-runtime'

// The second and third only resemble this machine: one is a longer host name, and in the other
// localhost is the user name before the @.
test.each(['http://cloud.test', 'http://127.0.0.1.cloud.test', 'http://localhost@cloud.test', 'file:///etc', 'cloud'])(
  'no secret goes to %s',
  (address) => expect(() => secureServiceUrl(address, '云服务')).toThrow('地址无效'),
)

// In the first row both flare entries score 20 against 11, and the earlier one wins. In the
// second, underscores miss the variant name, so 10 loses to 11. In the third, 2.51 is outside the
// family, and the default flag decides.
test.each([
  [['gpt-image-2.5 line-m', 'gpt-image-2.5-flare', 'b/gpt-image-2.5-flare'], 'gpt-image-2.5-flare'],
  [['gpt_image_2.5_sunburst', 'gpt image 2.5 orvanta'], 'gpt image 2.5 orvanta'],
  [['gpt-image-2.51', 'default'], 'default'],
  [[], 'tansy-image-v2'],
])('of the image lines %j the preferred is %s', (keys, preferred) => {
  const entries = keys.map((value) => ({ value, label: '', image: { isDefault: value === 'default' } }))
  expect(selectPreferredDuskmereImageModel(entries)).toBe(preferred)
})

test('the known speech line beats the default of its maker, and other makers do not count', () => {
  const entries = ['other', '豆包', 'volcengine-speech::seed-audio-1.0'].map((value, index) => ({
    value,
    label: '',
    audio: { isDefault: index < 2 },
  }))
  // Each shorter slice loses the previous winner; the last holds only 'other', whose default flag
  // does not help it.
  const picks = [3, 2, 1].map((count) => selectPreferredDuskmereVolcengineAudioModel(entries.slice(0, count)))
  expect(picks).toEqual([entries[2], entries[1], undefined])
})

test('a writing runtime follows the manual choice while it is listed', () => {
  const writing = { protocol: 'responses', supportsStreaming: true, supportsTools: false } as const
  const entries: CloudModelEntry[] = [
    { value: 'a', label: 'Claude 4', writing, capabilities: { llm: { imageInput: false } } },
    { value: 'b', label: 'B', writing: { ...writing, isDefault: true } },
    { value: 'c', label: 'C' },
  ]
  const resolve = (model: string) => resolveWritingModel(entries, { model, modelSelectionMode: 'manual' })
  expect(resolve('a')).toMatchObject({
    modelSelectionMode: 'manual',
    runtime: { supportsTools: true, supportsImageInput: false },
  })
  // An unlisted choice gives way to the flagged default, which says nothing about image input and
  // so counts as supporting it.
  expect(resolve('gone')).toMatchObject({
    model: 'b',
    modelSelectionMode: 'cloud-default',
    runtime: { supportsTools: false, supportsImageInput: true },
  })
  expect(() => resolve('c')).toThrow('云端模型缺少 writing 运行元数据：c')
  expect(() => resolveWritingModel([], {})).toThrow('当前云端账号没有可用的写作模型。')
})

test('billing headers hold only what a header can carry', () => {
  // encodeURIComponent would throw on the lone surrogate. Its replacement takes one of the 100
  // places, which leaves 99 for the others.
  const name = billingProjectHeaders('p', `\ud800${'𠮷'.repeat(200)}`)['x-vq-billing-project-name']
  expect(decodeURIComponent(name ?? '')).toBe(`\ufffd${'𠮷'.repeat(99)}`)
  expect([billingProjectHeaders('p\u0001'), billingProjectHeaders('作品'), billingProjectHeaders('p', 'a\nb')]).toEqual(
    [{}, {}, {}],
  )
})

test('a balance is checked', () => {
  const balance = { currency: 'CNY', balance: 1, frozenAmount: 0, totalSpent: 2 }
  expect(parseCanvasBalance({ ...balance, mode: 'new' })).toEqual({ ...balance, mode: 'UNKNOWN' })
  for (const fault of [{ totalSpent: -1 }, { currency: 'USD' }])
    expect(() => parseCanvasBalance({ ...balance, ...fault })).toThrow()
})

/*
 * Checks the page side of the canvas bridge against a real DOM: the wording of a balance, the
 * replacement of brand names, and the settings card that takes a SessionID. The host is replaced
 * by a mock function, so the tests see exactly what is asked of it. Work that follows a mutation
 * or a promise is awaited with waitFor; what must happen within the click is asserted at once.
 */
import type { CloudBalanceSnapshot } from '@shared/cloud/types'
import { waitFor } from '@tests/waits'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { AskHost } from './ask-host'
import { createBalanceTexts } from './balance-text'
import { withOwnNames } from './brand-names'
import { installVqCanvasBranding } from './branding'
import { installJimengSettingsCard } from './jimeng-card'

// The tests share one document, so what an earlier one left in the body would be found by the
// selectors of the next.
beforeEach(() => {
  document.body.innerHTML = ''
})

const query = <T extends HTMLElement>(selector: string) => document.querySelector<T>(selector)!

it('tells what has changed since the last balance, and what kind of balance it is', () => {
  // The returned function remembers the balance between calls, so the order of the expectations
  // below is part of the test.
  const textsOf = createBalanceTexts()
  const account: CloudBalanceSnapshot = {
    currency: 'CNY',
    balance: 1010,
    frozenAmount: 0,
    totalSpent: 0,
    mode: 'ENFORCE',
  }
  const fresh = { loading: false, stale: false }
  const statusOf = (members?: Partial<CloudBalanceSnapshot>, state = fresh) =>
    textsOf({ ...state, snapshot: members && { ...account, ...members } }).status

  expect(statusOf(undefined, { loading: true, stale: true })).toBe('正在同步余额…')
  expect(textsOf({ ...fresh, snapshot: account })).toMatchObject({
    amount: '¥1,010.00',
    status: '余额已同步',
    mode: '',
  })
  // Against the account above, 1010 to 1008.5 gives −¥1.50 available and 0 to 1.5 gives +¥1.50
  // frozen.
  const frozen = { balance: 1008.5, frozenAmount: 1.5 }
  expect(statusOf(frozen)).toBe('最近变动：可用 −¥1.50 · 待结算预扣 +¥1.50')
  expect(statusOf(frozen, { loading: false, stale: true })).toBe('余额待同步，当前为上次记录')
  // The same balance again, after a stale reading, still tells the last change; it is not compared
  // with itself, which would give no change.
  expect(statusOf(frozen)).toBe('最近变动：可用 −¥1.50 · 待结算预扣 +¥1.50')
  expect(statusOf({ ...frozen, mode: 'SHADOW' })).toBe('当前仅统计用量，不扣余额')
  expect(statusOf(undefined, { loading: false, stale: true })).toBe('余额暂不可用，稍后重试')
})

it.each([
  ['tidewren canvas 1.0', '砚舟画布 1.0'],
  ['问 VQ  Agent', '问 砚舟画布助手'],
  ['VQ 云端 API 与 TIDEWREN API', '砚舟画布云端 API 与 砚舟画布云端 API'],
  ['栗栗画布 by Reed-Heron', '砚舟画布 by 砚舟画布'],
  ['VQ 模型', 'VQ 模型'],
])('shows %j as %j', (text, own) => {
  expect(withOwnNames(text)).toBe(own)
})

it('gives own names to what the page shows, now and later, and never to what the author writes', async () => {
  document.body.innerHTML = `<p title="Tidewren">TIDEWREN</p><a href="https://www.tidewren.test/x">more</a>
    <textarea>TIDEWREN</textarea><div contenteditable="true"><b>TIDEWREN</b></div>`
  // The page never ends this script, but a test does.
  const observe = vi.spyOn(MutationObserver.prototype, 'observe')
  // The spy records the observer of each observe call as its context. Disconnecting them keeps
  // this test's observers from rewriting the document of the next one.
  onTestFinished(() => {
    for (const observer of observe.mock.contexts as MutationObserver[]) observer.disconnect()
  })
  installVqCanvasBranding()
  await waitFor(() => expect(query('p').outerHTML).toBe('<p title="砚舟画布">砚舟画布</p>'))
  expect(query('a').hidden).toBe(true)
  // Two kinds of later change are covered: an element that is added, and a text node whose value
  // changes in place.
  document.body.append(Object.assign(document.createElement('i'), { textContent: 'VQ Canvas' }))
  query('p').firstChild!.nodeValue = '关于 TIDEWREN'
  await waitFor(() => expect([query('i').textContent, query('p').textContent]).toEqual(['砚舟画布', '关于 砚舟画布']))
  expect([query('textarea').textContent, query('b').textContent]).toEqual(['TIDEWREN', 'TIDEWREN'])
})

it('checks a SessionID and keeps nothing of it in the page', async () => {
  document.body.innerHTML = '<div data-wrentide-settings-page="local-service"></div>'
  // The status question fails and any other request succeeds, so the card starts with the host's
  // error and can still save.
  const ask = vi.fn(async (member: string, request?: unknown) =>
    member === 'getVqCanvasJimengStatus'
      ? { success: false, error: '即梦本地服务未初始化' }
      : { success: true, result: { configured: true, valid: true, retryable: false }, request },
  )
  const onChanged = vi.fn()
  window.addEventListener('wrentide:model-sources-changed', onChanged)
  const message = () => query('[data-vq-jimeng-status-message]').textContent
  // The settings watcher installs again and again, so a second call must leave the one card alone.
  for (const _ of [1, 2]) installJimengSettingsCard(ask as unknown as AskHost)
  expect(document.querySelectorAll('[data-vq-jimeng-local-settings]')).toHaveLength(1)
  await waitFor(() => expect(message()).toBe('即梦本地服务未初始化'))

  const [field, save] = [query<HTMLInputElement>('input'), query<HTMLButtonElement>('[data-vq-jimeng-save]')]
  field.value = '  '
  save.click()
  // Asserted without waiting: a blank field is refused within the click, before any event is sent.
  expect(message()).toBe('SessionID 不能为空')
  expect(onChanged).not.toHaveBeenCalled()
  field.value = ' secret '
  save.click()
  await waitFor(() => expect(onChanged).toHaveBeenCalledOnce())
  // The host gets the trimmed value, and afterwards the field is empty and the button usable
  // again.
  expect(ask.mock.lastCall).toEqual(['saveAndValidateVqCanvasJimeng', { sessionId: 'secret' }])
  expect([field.value, save.disabled, query('[data-vq-jimeng-status-badge]').textContent]).toEqual([
    '',
    false,
    '已验证',
  ])
})

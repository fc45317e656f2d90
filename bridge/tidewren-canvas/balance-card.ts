/*
 * Lays a small card with the cloud balance over the canvas page and keeps it current. States
 * arrive by the host's event or, until one has been shown, as the answer to the first request;
 * both go through `apply`, which takes its wording from createBalanceTexts. The card sits in a
 * closed shadow root, while the rule that places it has to be in the document.
 */
import type { CanvasBalanceState } from '@shared/canvas/balance'
import type { AskHost } from './ask-host'
import { createBalanceTexts } from './balance-text'
import { make, setText, whenParsed } from './dom'

const UNAVAILABLE = '余额暂不可用，稍后重试'
const HELP = '提交后预扣费用，生成成功后结算，不会重复扣款；生成失败自动退回，预扣差额自动退回。本地线路使用各自账户。'

/**
 * This goes into the document, since it positions the host element and names the page's header as
 * its anchor. Without anchor positioning the card sits at 64px; where it is supported but the
 * header is absent, the fallback gives the same place, 56px + 8px.
 */
const PLACE = `
.twn-canvas-header { anchor-name: --vq-cloud-balance-header; }
aside[data-vq-canvas-balance] {
  position: fixed; z-index: 40; top: 64px; right: 16px; width: 246px; max-width: calc(100vw - 32px);
}
@supports (top: anchor(--a bottom)) {
  aside[data-vq-canvas-balance] { top: calc(anchor(--vq-cloud-balance-header bottom, 56px) + 8px); }
}`

/**
 * Inside the shadow root bare selectors such as `section` and `button` reach the card alone.
 * Custom properties are inherited across that border, so the page's theme still applies, and each
 * has a fallback value.
 */
const LOOK = `
section {
  padding: 8px 12px; border: 1px solid var(--vane-border, #374151); border-radius: var(--vane-radius-lg, 10px);
  background: var(--vane-bg-surface, #1f2937); color: var(--vane-text-primary, #f9fafb);
  font: 12px/20px var(--vane-font-ui, sans-serif); box-shadow: var(--vane-shadow-sm, none);
}
summary { display: flex; align-items: center; gap: 6px; height: 24px; cursor: pointer; list-style: none; }
summary b { margin-left: auto; font-size: 14px; font-weight: 600; font-variant-numeric: tabular-nums; }
.mode:not(:empty) { padding: 0 5px; border-radius: 4px; background: var(--vane-bg-weak, #374151); line-height: 18px; }
.mode, .frozen, .status, details p { color: var(--vane-text-secondary, #d1d5db); }
details p { margin: 4px 0; }
.frozen { display: flex; align-items: center; justify-content: space-between; }
button {
  width: 24px; height: 24px; padding: 0; border: 0; border-radius: 4px; background: none; color: inherit; font: inherit;
  font-size: 14px; cursor: pointer;
}
button:hover { background: var(--vane-glass-08, #374151); }
button:disabled { opacity: 0.5; cursor: default; }
summary:focus-visible, button:focus-visible { outline: 2px solid var(--vane-focus, #93c5fd); outline-offset: 1px; }
.status { margin: 0; }`

/** Shows what the signed-in account has left in the cloud. */
export function installBalanceCard(
  ask: AskHost,
  listen: (listener: (state: CanvasBalanceState) => void) => () => void,
) {
  function mount(): void {
    const mode = make('span', { class: 'mode' })
    const amount = make('b', {}, '—')
    const frozen = make('span', {}, '待结算预扣 —')
    // The button stands outside `details`, so it can be seen while the card is folded, and a click
    // on it does not unfold the card.
    const refresh = make('button', { type: 'button', 'aria-label': '刷新云端余额', title: '刷新余额' }, '↻')
    const status = make('p', { class: 'status', role: 'status', 'aria-atomic': 'true' }, '正在同步余额…')
    const summary = make('summary', { title: '展开余额详情' }, '云端可用', mode, amount)
    const card = make(
      'section',
      { 'aria-label': '云端余额' },
      make('details', {}, summary, make('p', {}, HELP)),
      make('div', { class: 'frozen' }, frozen, refresh),
      status,
    )
    const aside = make('aside', { 'data-vq-canvas-balance': 'true' })
    aside.attachShadow({ mode: 'closed' }).append(make('style', {}, LOOK), card)
    document.head.append(make('style', {}, PLACE))
    document.body.append(aside)

    // The function remembers the last snapshot, so the card needs one of its own that lives as
    // long as it does.
    const textsOf = createBalanceTexts()
    let hasState = false
    function apply(state: CanvasBalanceState): void {
      // Once the page has removed the card, further states are dropped before they count as shown.
      if (!aside.isConnected) return
      hasState = true
      const texts = textsOf(state)
      setText(amount, texts.amount)
      setText(frozen, texts.frozen)
      setText(mode, texts.mode)
      setText(status, texts.status)
      refresh.disabled = state.loading
      refresh.title = texts.refreshHint
    }

    /** The host reads it anew and tells by an event, which an answer must not overwrite. */
    async function read(): Promise<void> {
      const answer = await ask('getVqCanvasBalance')
      // After the first state an answer is ignored, whether it succeeded or failed. A click on
      // refresh then only prompts the host, and the new figures come by the event.
      if (hasState) return
      if (answer.success) apply(answer.result)
      else setText(status, UNAVAILABLE)
    }

    // Listening starts before the first request, so that a state sent while the request is under
    // way is not missed.
    const stop = listen(apply)
    addEventListener('pagehide', stop, { once: true })
    refresh.addEventListener('click', () => void read())
    void read()
  }
  whenParsed(mount)
}

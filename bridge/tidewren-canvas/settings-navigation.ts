/*
 * Leads the author to the Jimeng or LibTV settings when the page asks by an event. `open` notes
 * the wanted provider and asks the page to open its settings; `advance` then runs on each observed
 * change and gets one step further: tab present, tab selected, card installed, target found. The
 * request ends when the target is reached or the time is up.
 */
import type { AskHost } from './ask-host'
import { make, whenParsed } from './dom'
import { installJimengSettingsCard, JIMENG_CARD, SETUP_PROMPT } from './jimeng-card'
import { installLibTvSettingsGuide, LIBTV_REFRESH, LIBTV_VENDOR } from './libtv-guide'

const PATIENCE_MS = 10_000
const PROMPT = '使用本地即梦前，请填写 SessionID 并点击“保存并检测”；已保存的 SessionID 可点击“重新检测”。'

/**
 * `section` names the settings tab, `card` the block to scroll to and `target` the element that
 * receives the focus.
 */
const PLACES = {
  jimeng: { section: 'local-service', card: JIMENG_CARD, target: '[data-vq-jimeng-session-id]' },
  libtv: { section: 'models', card: LIBTV_VENDOR, target: LIBTV_REFRESH },
}

type Provider = keyof typeof PLACES

function scrollingParent(element: Element): Element | undefined {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    const isScrollable = /auto|scroll/.test(getComputedStyle(parent).overflowY)
    // A style that allows scrolling is not enough; the content must also be taller than the box.
    if (isScrollable && parent.scrollHeight > parent.clientHeight) return parent
  }
  return undefined
}

function bringIntoView(provider: Provider, target: HTMLElement): void {
  // The page may have replaced the element in the frame since it was found.
  if (!target.isConnected) return
  const container = scrollingParent(target)
  const card = target.closest(PLACES[provider].card)
  if (container) {
    const distance = card && card.getBoundingClientRect().top - container.getBoundingClientRect().top
    // For LibTV the card's top is brought to the container's top: scrolled by 50, with tops at 500
    // and 100, the new position is 50 + 400 = 450. The Jimeng card is put first on its page, so 0
    // shows it.
    container.scrollTop = provider === 'libtv' && distance !== null ? container.scrollTop + distance : 0
  }
  // Plain focus could scroll again and undo the position just set.
  target.focus({ preventScroll: true })
}

function prepare(provider: Provider, target: HTMLElement): void {
  const card = target.closest(PLACES[provider].card)
  if (provider === 'libtv') {
    const toggle = card?.querySelector<HTMLElement>('[data-wrentide-vendor-toggle]')
    // The toggle is clicked only while closed, as a further click would fold the entry again.
    if (toggle?.getAttribute('aria-expanded') !== 'true') toggle?.click()
  } else if (!card?.querySelector(SETUP_PROMPT)) {
    // The prompt is added once; the card takes it away when a SessionID proves valid.
    card?.prepend(make('p', { role: 'status', 'data-vq-jimeng-setup-prompt': '' }, PROMPT))
  }
}

/** When the page asks for the settings of a local source, they open where the author has something to do. */
export function installLocalMediaSettingsNavigation(ask: AskHost): void {
  let pending: Provider | undefined
  let hasClickedTab = false
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Goes as far as the page has got. */
  function advance(): void {
    if (!pending) return
    const provider = pending
    const { section, target: selector } = PLACES[provider]
    const tab = document.querySelector<HTMLElement>(`[data-wrentide-settings-section="${section}"]`)
    if (!tab) return
    if (tab.getAttribute('aria-selected') !== 'true') {
      // Changes in the page can call this again before the tab reports itself selected; the flag
      // keeps it to one click per request.
      if (!hasClickedTab) {
        hasClickedTab = true
        tab.click()
      }
      return
    }
    if (provider === 'jimeng') installJimengSettingsCard(ask)
    else installLibTvSettingsGuide()
    const target = document.querySelector<HTMLElement>(selector)
    if (!target) return
    // Cleared before the page is touched, so the changes that `prepare` makes do not start another
    // round.
    pending = undefined
    clearTimeout(timer)
    prepare(provider, target)
    // A frame later, so that the unfolded entry or the new prompt counts in the measured
    // positions.
    requestAnimationFrame(() => bringIntoView(provider, target))
  }

  function open(provider: Provider): void {
    // A new request replaces one still pending, and its timer with it, so the old deadline cannot
    // cut the new one short.
    pending = provider
    hasClickedTab = false
    clearTimeout(timer)
    // After ten seconds the wish lapses; settings the author opens later are not taken over by it.
    timer = setTimeout(() => (pending = undefined), PATIENCE_MS)
    window.dispatchEvent(new Event('wrentide:open-settings'))
    // If the settings are open already, there may be no change for the observer to report, so the
    // first step is tried directly.
    advance()
  }

  addEventListener('vq:open-jimeng-settings', () => open('jimeng'))
  addEventListener('vq:open-libtv-settings', () => open('libtv'))
  whenParsed(() =>
    new MutationObserver(advance).observe(document, {
      subtree: true,
      childList: true,
      attributeFilter: ['aria-selected'],
    }),
  )
}

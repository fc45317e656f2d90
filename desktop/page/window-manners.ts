import { mayPopUp, type PageMessage, type PageSettings } from '../wire'

const RESIZE_SETTLE_MS = 120

/** Makes a browser page behave like an application's window. */
export function behaveAsWindow(settings: PageSettings, tell: (message: PageMessage) => void): void {
  const refuse = (address: string) => tell({ kind: 'navigation', address })
  stayOnPage(settings, refuse)
  if (settings.popupPaths) keepPopups(settings, refuse)
  addEventListener('DOMContentLoaded', () => applyTitleAndIcon(settings))
  addEventListener('focus', () => tell({ kind: 'state', state: 'focused' }))
  addEventListener('blur', () => tell({ kind: 'state', state: 'blurred' }))
  // A page that ends is hidden as well.
  let isEnding = false
  addEventListener('pagehide', () => (isEnding = true))
  document.addEventListener('visibilitychange', () => {
    if (!isEnding) tell({ kind: 'state', state: document.hidden ? 'minimized' : 'restored' })
  })

  let resizeTimer: number | undefined
  addEventListener('resize', () => {
    clearTimeout(resizeTimer)
    resizeTimer = window.setTimeout(() => tell({ kind: 'resized' }), RESIZE_SETTLE_MS)
  })

  // The browser's menu is of use for text only; elsewhere it offers "back" and "view source".
  addEventListener('contextmenu', (event) => {
    if (!isTextField(event) && !getSelection()?.toString()) event.preventDefault()
  })

  // A dropped file that nobody takes would be opened by the browser.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.dataTransfer?.types.includes('Files') || !isTextField(event)) event.preventDefault()
    })
  }
}

function isTextField(event: Event): boolean {
  const [target] = event.composedPath()
  return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))
}

function stayOnPage({ origin, path }: PageSettings, onRefused: (address: string) => void) {
  let leaving = false
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null) return
    const isOtherPage = path === undefined && new URL(event.destination.url).origin === origin
    if (event.navigationType === 'reload' || isOtherPage) {
      leaving = true
      setTimeout(() => (leaving = false))
      return
    }
    event.preventDefault()
    onRefused(event.destination.url)
  })
  // The question that this raises is never shown: the host declines it and so learns that the user wants to close.
  addEventListener('beforeunload', (event) => {
    if (!leaving) event.preventDefault()
  })
}

function applyTitleAndIcon({ title, icon }: PageSettings) {
  if (title) document.title = title
  if (icon) document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: icon }))
}

/** A window of its own, without tabs and address bar, for what may open; the rest never opens at all. */
function keepPopups(settings: PageSettings, onRefused: (address: string) => void) {
  const open = window.open.bind(window)
  window.open = (address = '', target = '_blank') => {
    if (/^_(self|top|parent)$/i.test(target)) return open(address, target)
    const url = new URL(address || 'about:blank', document.baseURI)
    if (!mayPopUp(url, settings)) {
      onRefused(url.href)
      return null
    }
    // Opened at its address, it would keep the globals of the blank page before, in which no script is run anew.
    const opened = open('', target, 'popup')
    if (address) opened?.location.replace(url)
    return opened
  }

  // The browser would open a tab.
  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement)
    const isForNewTab = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (!link?.href || event.defaultPrevented || event.button > 1 || !(isForNewTab || link.target === '_blank')) return
    event.preventDefault()
    window.open(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', onClick)
}

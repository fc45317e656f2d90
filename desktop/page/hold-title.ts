const HELD = '__desktopTitle'
const SETTLE_MS = 50

/** Puts the title back whenever the page has changed it. Runs in a world of its own, anew for every title. */
export function holdTitle(title: string): void {
  if (window !== top) return
  const isHeldAlready = Reflect.has(globalThis, HELD)
  Reflect.set(globalThis, HELD, title)
  const keep = () => {
    const held = String(Reflect.get(globalThis, HELD))
    if (document.title !== held) document.title = held
  }
  keep()
  if (isHeldAlready) return

  // After a pause, or a page that holds its own title the same way would leave no time for anything else.
  let isWaiting = false
  const later = () => {
    if (isWaiting) return
    isWaiting = true
    setTimeout(() => {
      isWaiting = false
      keep()
    }, SETTLE_MS)
  }
  new MutationObserver(later).observe(document, { subtree: true, childList: true, characterData: true })
}

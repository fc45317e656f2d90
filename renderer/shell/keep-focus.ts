/**
 * A button that is disabled while it works loses the keyboard's focus. This gives it back once the button can be
 * pressed again, unless the author has gone elsewhere. Someone who clicks is not concerned.
 */
export function keepFocusOfBusyButtons(): void {
  let held: HTMLElement | undefined
  document.addEventListener('focusin', ({ target }) => {
    held = target instanceof HTMLElement && target.matches('button:focus-visible') ? target : undefined
  })
  document.addEventListener('pointerdown', () => (held = undefined), true)
  new MutationObserver((changes) => {
    if (!held || document.activeElement !== document.body) return
    if (changes.some(({ target }) => target === held) && !held.matches(':disabled')) held.focus({ preventScroll: true })
  }).observe(document.body, { subtree: true, attributeFilter: ['disabled'] })
}

/** Calls back at the author's next key or movement: somebody is there to see what has happened. */
export function whenAuthorIsThere(callback: () => void): void {
  const seen = new AbortController()
  const notice = () => {
    seen.abort()
    callback()
  }
  for (const type of ['keydown', 'pointermove', 'pointerdown'])
    document.addEventListener(type, notice, { capture: true, passive: true, signal: seen.signal })
}

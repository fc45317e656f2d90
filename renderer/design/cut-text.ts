const isCutAtSide = ({ scrollWidth, clientWidth }: Element) => scrollWidth > clientWidth
const isCutBelow = (element: Element) =>
  getComputedStyle(element).webkitLineClamp !== 'none' && element.scrollHeight > element.clientHeight

/** Their text may change, and be cut no longer. */
const titled = new WeakSet<HTMLElement>()

/** Text that has no room is told whole under the pointer, wherever nobody has written another title. */
export function showCutText(): void {
  document.addEventListener('mouseover', ({ target }) => {
    if (!(target instanceof HTMLElement)) return
    const cut = target.closest<HTMLElement>('.clip') ?? target
    if (titled.delete(cut)) cut.removeAttribute('title')
    const isCut = cut.matches('.clip') ? isCutAtSide(cut) : isCutBelow(cut)
    if (!isCut || cut.closest('[title]') || cut.querySelector('[title]')) return
    cut.title = cut.textContent.trim()
    titled.add(cut)
  })
}

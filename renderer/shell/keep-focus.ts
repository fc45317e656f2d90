/** Where the keyboard stood: the element, and its place in each of its ancestors, the nearest first. */
interface Place {
  element: HTMLElement
  layer: Element
  steps: { parent: Element; index: number }[]
}

const REACHABLE = [
  '[data-row]',
  ...['a[href]', 'button', 'input', 'textarea', 'select', '[tabindex]', '[contenteditable="true"]'].map(
    // Nobody who presses a button means to go to the edge of a panel.
    (kind) => `${kind}:not(:disabled, [tabindex="-1"], hr)`,
  ),
].join()

/** The manuscript, its title, and messages to an assistant: whoever writes there comes back after a click. */
const writtenText = () => document.querySelector<HTMLElement>(':is([contenteditable="true"], [enterkeyhint]):focus')

/** Rows take the arrow keys after a click, dialogs all keys, and what can be selected may be meant for the clipboard. */
const needsNoKeyboard = (target: Element) =>
  !target.closest('input, textarea, [data-row], [role="dialog"]') &&
  (!!target.closest('button, .n-dropdown-menu') || getComputedStyle(target).userSelect === 'none')

function placeOf(element: HTMLElement): Place {
  const steps: Place['steps'] = []
  let child: Element = element
  // The host's own boxes stand beside the body.
  for (let parent = child.parentElement; parent && !parent.contains(document.body); parent = child.parentElement) {
    steps.push({ parent, index: [...parent.children].indexOf(child) })
    child = parent
  }
  return { element, layer: child, steps }
}

const firstSeen = (candidates: Iterable<Element>) =>
  [...candidates].find((one): one is HTMLElement => one instanceof HTMLElement && one.checkVisibility())

function headingIn(element: Element): HTMLElement | undefined {
  const heading = firstSeen(element.querySelectorAll('h1')) ?? firstSeen(element.querySelectorAll('h2'))
  if (heading) heading.tabIndex = -1
  return heading
}

/** The element itself, else its heading, which a second press of the same key cannot set off, else its first control. */
function reachableIn(element: Element): HTMLElement | undefined {
  if (element.matches(REACHABLE)) return firstSeen([element])
  return headingIn(element) ?? firstSeen(element.querySelectorAll(REACHABLE))
}

/** The element itself, or what has taken its place, or else what is nearest on the same page. */
function nearestTo({ element, steps }: Place, pages: Element): HTMLElement | undefined {
  // One that is still busy takes the focus later.
  if (element.checkVisibility()) return element.matches(':disabled') ? undefined : element
  for (const { parent, index } of steps) {
    if (!parent.isConnected) continue
    const children = [...parent.children]
    // The row that moved up comes before the one above.
    const byDistance = [...children.slice(index), ...children.slice(0, index).reverse()]
    for (const child of byDistance) {
      const found = parent === pages ? headingIn(child) : reachableIn(child)
      if (found) return found
    }
    // The next page, or its heading, is still on its way.
    if (parent === pages) return
  }
}

/**
 * The keyboard's focus is lost when its button is disabled while it works, when its element moves in a list, or when it
 * goes: a deleted row, a closed dialog, the page before. This gives it back, unless the author has gone elsewhere.
 * Whoever clicks a button between two sentences does not lose it: he writes on, at once or when its dialog is closed.
 */
export function keepKeyboardFocus(pages: Element): void {
  // The latest first, one for each layer: a dialog leads back to where it was opened.
  let places: Place[] = []
  let usesKeyboard = false
  function remember(element: EventTarget | null) {
    if (!(element instanceof HTMLElement) || element === document.body || element === places[0]?.element) return
    const place = placeOf(element)
    places = [place, ...places.filter(({ layer }) => layer !== place.layer && layer.isConnected)]
  }
  const onKey = () => {
    usesKeyboard = true
    remember(document.activeElement)
  }
  const onPointer = () => {
    usesKeyboard = false
    places = []
  }
  document.addEventListener('keydown', onKey, true)
  document.addEventListener('pointerdown', onPointer, true)
  document.addEventListener('mousedown', (event) => {
    const text = writtenText()
    if (!text || !needsNoKeyboard(event.target as Element)) return
    event.preventDefault()
    // Only leaving the text ends an input method's work, and takes a title.
    text.blur()
    text.focus({ preventScroll: true })
    // A click may hide a message, and whoever wrote it goes on in the manuscript.
    const manuscript = () => firstSeen(document.querySelectorAll('[contenteditable="true"]'))
    const goOn = () => text.checkVisibility() || manuscript()?.focus({ preventScroll: true })
    document.addEventListener('mouseup', () => requestAnimationFrame(goOn), { once: true })
  })
  document.addEventListener('focusin', ({ target }) => usesKeyboard && remember(target))

  let waiting = 0
  function giveBack() {
    waiting = 0
    if (document.activeElement !== document.body) return
    for (const place of places) {
      const element = nearestTo(place, pages)
      if (element) return element.focus({ preventScroll: place.element === element })
    }
  }
  new MutationObserver((changes) => {
    const [last] = places
    if (!last || waiting || document.activeElement !== document.body) return
    const { element } = last
    const isFree = () => changes.some(({ target }) => target === element) && element.matches(':enabled')
    const hasMoved = () => changes.some(({ addedNodes }) => [...addedNodes].some((node) => node.contains(element)))
    // Whoever changes the page may have a better place in mind, and goes first.
    if (!element.isConnected || isFree() || hasMoved()) waiting = requestAnimationFrame(giveBack)
  }).observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled'] })
}

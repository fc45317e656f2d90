/** In a text, Enter is a line break, and may be held. */
const breaksLine = ({ target, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  target instanceof HTMLElement && (target.matches('textarea') || target.isContentEditable) && !ctrlKey && !metaKey

/** What a form leads to is the next step of a wizard, or an order: once is what its author meant. */
const sendsForm = ({ type, form }: HTMLButtonElement): boolean => type === 'submit' && form !== null

/** What one press opens, the next one closes: a menu, a list of choices, a part of the page. */
const OPENER = 'button[aria-haspopup], button[aria-expanded], .n-base-selection'

/**
 * The button that has started the AI stops it from the next moment on. Enter that is held a little too long, and the
 * second half of a double click, would press what has taken the button's place, and pay again and again, or delete the
 * next row as well.
 */
export function ignoreStrayPresses(): void {
  const ignore = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }

  document.addEventListener(
    'keydown',
    (event) => event.repeat && event.key === 'Enter' && !breaksLine(event) && ignore(event),
    true,
  )

  let pressed: HTMLButtonElement | null = null
  let pressedName = ''
  document.addEventListener(
    'click',
    (event) => {
      if (!(event.target instanceof Element)) return
      const button = event.target.closest('button')
      const name = button ? (button.ariaLabel ?? button.textContent.trim()) : ''
      if (event.detail < 2) {
        pressed = button
        pressedName = name
        return
      }
      const isOther = button !== pressed || name !== pressedName
      if (event.target.closest(OPENER) || (button && (isOther || sendsForm(button)))) ignore(event)
    },
    true,
  )
}

/** In a text, Enter is a line break, and may be held. */
const breaksLine = ({ target, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  target instanceof HTMLElement && (target.matches('textarea') || target.isContentEditable) && !ctrlKey && !metaKey

/** What a form leads to is the next step of a wizard, or an order: once is what its author meant. */
const sendsForm = ({ type, form }: HTMLButtonElement): boolean => type === 'submit' && form !== null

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
      const button = event.target instanceof Element ? event.target.closest('button') : null
      const name = button ? (button.ariaLabel ?? button.textContent.trim()) : ''
      if (event.detail < 2) {
        pressed = button
        pressedName = name
      } else if (button && (button !== pressed || name !== pressedName || sendsForm(button))) ignore(event)
    },
    true,
  )
}

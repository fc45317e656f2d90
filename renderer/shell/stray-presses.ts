/** In a text, Enter is a line break, and may be held. */
const breaksLine = ({ target, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  target instanceof HTMLElement && (target.matches('textarea') || target.isContentEditable) && !ctrlKey && !metaKey

/**
 * The button that has started the AI stops it from the next moment on. Enter that is held a little too long, and the
 * second half of a double click, would press what has taken the button's place, and pay again and again.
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

  let pressed = ''
  document.addEventListener(
    'click',
    (event) => {
      const button = event.target instanceof Element ? event.target.closest('button') : null
      const name = button ? (button.ariaLabel ?? button.textContent.trim()) : ''
      if (event.detail < 2) pressed = name
      else if (button && name !== pressed) ignore(event)
    },
    true,
  )
}

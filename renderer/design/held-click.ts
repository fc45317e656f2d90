/**
 * What goes on with the fields beside it: a primary button, one that submits, and any other that says so itself. A link
 * in a sentence has the colour of a primary button, and only leads elsewhere.
 */
const GOES_ON = '.n-button--primary-type:not(p *), [type="submit"], [data-takes-fields]'

/** The click that has just left a field goes on with nothing. To be called while the field is being left, by whatever way. */
export function holdClick(): void {
  const held = new AbortController()
  const options = { capture: true, signal: held.signal }
  document.addEventListener(
    'click',
    (event) => {
      held.abort()
      if (!(event.target instanceof Element && event.target.closest(GOES_ON))) return
      event.preventDefault()
      event.stopPropagation()
    },
    options,
  )
  // The next press is another one, also where a key had left the field.
  for (const type of ['pointerdown', 'keydown']) document.addEventListener(type, () => held.abort(), options)
}

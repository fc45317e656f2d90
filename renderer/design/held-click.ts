/** The click that has just left a field does nothing. To be called while the field is being left, by whatever way. */
export function holdClick(): void {
  const held = new AbortController()
  const options = { capture: true, signal: held.signal }
  document.addEventListener(
    'click',
    (event) => {
      event.preventDefault()
      event.stopPropagation()
      held.abort()
    },
    options,
  )
  // The next press is another one, also where a key had left the field.
  for (const type of ['pointerdown', 'keydown']) document.addEventListener(type, () => held.abort(), options)
}

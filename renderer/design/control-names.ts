import { uniqueId } from '@shared/values'

// A searchable drop-down takes the focus on its frame, and hands it to the input when it opens.
const KIT_CONTROLS = [
  '.n-base-selection input:not([aria-label])',
  '.n-base-selection-label',
  '.n-base-selection-tags',
  '[role="slider"]',
  '.n-input__input-el:not([aria-label])',
  '.n-input__textarea-el:not([aria-label])',
].join()

/**
 * The kit's drop-downs and sliders take no name: an `aria-label` ends up on their frame, where no reader looks. This
 * passes it on to the control. It names those and inputs without a label after the caption of the group around them.
 */
export function nameControls(within: Element): void {
  for (const control of within.querySelectorAll(KIT_CONTROLS)) {
    // Its arrow is a stopped spinner, which would be read as "loading".
    control.querySelector('.n-base-suffix')?.setAttribute('aria-hidden', 'true')
    const group = control.closest('fieldset')
    const caption = control.closest('.n-select[aria-label]') ?? group?.querySelector('legend')
    if (caption) caption.id ||= uniqueId('caption')
    const captionId = caption?.id ?? group?.getAttribute('aria-labelledby')
    if (!captionId) continue
    control.setAttribute('aria-labelledby', captionId)
    if (!control.matches('input, textarea, [role]')) control.role = 'combobox'
  }
}

/** Those outside a form get theirs when the keyboard comes to them. */
export function nameControlsInUse(): void {
  document.addEventListener('focusin', ({ target }) => {
    const frame = target instanceof Element && target.closest('.n-select, .n-slider')
    if (frame) nameControls(frame)
  })
}

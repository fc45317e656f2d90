/*
 * Draws a modal dialog in a shadow root and resolves with the index of the chosen button and the
 * text of the input. A button click and the dialog's `cancel` event both lead to `finish`, which
 * takes the box down and settles the promise. The host element is created for each call and
 * removed with its answer, so nothing stays in the page between boxes.
 */
import type { Box, BoxAnswer } from '../wire'

const STYLE = `
  dialog {
    box-sizing: border-box; width: 460px; max-width: calc(100vw - 32px); padding: 20px 24px; border-radius: 10px;
    border: 1px solid light-dark(#e2e0dc, #444b58); background: light-dark(#fff, #2b303b);
    color: light-dark(#1c1917, #eceff4); box-shadow: 0 12px 40px #0003;
    font: 13px/1.7 system-ui, "PingFang SC", "Microsoft YaHei", sans-serif;
  }
  dialog::backdrop { background: #0005; }
  h2 { margin: 0 0 8px; font-size: 16px; font-weight: 600; }
  .error h2 { color: light-dark(#b3261e, #f2a29b); }
  p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere; }
  .detail { max-height: 40vh; overflow: auto; opacity: 0.75; }
  input, button {
    box-sizing: border-box; height: 32px; border: 1px solid light-dark(#b9b5ae, #636c7c); border-radius: 6px;
    background: none; color: inherit; font: inherit;
  }
  input { width: 100%; padding: 0 10px; }
  footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 16px; }
  button { padding: 0 16px; cursor: pointer; }
  button[type="submit"] { border-color: #1668b0; background: #1668b0; color: #fff; }
  :focus-visible { outline: 2px solid #4b93d4; outline-offset: 1px; }
`

function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  fields?: Partial<HTMLElementTagNameMap[Tag]>,
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag)
  // Sets properties rather than attributes, so a title or message given as `textContent` shows as
  // plain text even where it contains markup.
  Object.assign(made, fields)
  return made
}

/** A modal box over whatever the page shows, out of reach of the page's styles and keys. */
export function showBox(box: Box): Promise<BoxAnswer> {
  return new Promise((resolve) => {
    const host = document.createElement('desktop-box')
    const dialog = element('dialog', { className: box.type ?? '', ariaLabel: box.title })
    // Made for every box but put into the form only when `box.input` is defined. An empty string
    // therefore still shows a field, and a box without one answers with an empty text.
    const input = element('input', { value: box.input ?? '', ariaLabel: box.message, spellcheck: false })
    const finish = (button: number) => {
      // Closing before removal lets the dialog give the focus back to the element that had it.
      dialog.close()
      host.remove()
      resolve({ button, input: input.value })
    }

    const form = element('form', { onsubmit: (event) => event.preventDefault() })
    form.append(element('h2', { textContent: box.title }), element('p', { textContent: box.message }))
    if (box.detail) form.append(element('p', { textContent: box.detail, className: 'detail' }))
    if (box.input !== undefined) form.append(input)
    // Only the default button is a submit button, so Enter in the input clicks it. With two
    // buttons and `defaultId` 0, Enter answers 0, and the second button has to be chosen itself.
    const buttons = box.buttons.map((textContent, index) =>
      element('button', {
        textContent,
        type: index === box.defaultId ? 'submit' : 'button',
        onclick: (event) => {
          // The form is gone by the time the browser would send it.
          event.preventDefault()
          finish(index)
        },
      }),
    )
    form.appendChild(element('footer')).append(...buttons)
    dialog.append(form)
    // Escape fires this event, and the answer is then `cancelId`, just as if that button had been
    // clicked.
    dialog.addEventListener('cancel', () => finish(box.cancelId))
    dialog.addEventListener('keydown', (event) => {
      // Control chords travel on, to be kept from the browser.
      if (!event.ctrlKey && !event.metaKey) event.stopPropagation()
    })

    const sheet = new CSSStyleSheet()
    sheet.replaceSync(STYLE)
    // Rules of the page's style sheets do not match inside the shadow root, and those of `STYLE`
    // do not leak out.
    const root = host.attachShadow({ mode: 'open' })
    root.adoptedStyleSheets = [sheet]
    root.append(dialog)
    // `showModal` throws for a dialog that is not in a document, so the host goes in first.
    // Hanging it on the root element works even when the page has no body.
    document.documentElement.append(host)
    dialog.showModal()
    // The input gets the focus if there is one, otherwise the default button. When `defaultId`
    // matches no button, the dialog's own choice of focus stands.
    const first = box.input === undefined ? buttons[box.defaultId] : input
    first?.focus()
  })
}

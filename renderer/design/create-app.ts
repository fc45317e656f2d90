import { hasEndlessMarks } from '@shared/text/endless-marks'
import { withPlainLines } from '@shared/text/outside-text'
import { type App, type Component, createRenderer, nodeOps, patchProp } from 'vue'

/** The properties by which a text comes into an element without a node of its own. */
const TEXTS = new Set(['innerHTML', 'textContent', 'value'])

function noteText(target: EventTarget | null, text: unknown): void {
  if (typeof text !== 'string' || !hasEndlessMarks(text)) return
  if (target instanceof Element) target.setAttribute('data-endless-marks', '')
}

/** A field takes what is pasted as it stands, also a name with marks that nobody sees. */
function pasteWhatIsSeen(event: InputEvent): void {
  const { data, inputType } = event
  if (inputType !== 'insertFromPaste' || !data) return
  const text = withPlainLines(data)
  if (text === data.replace(/\r\n?/g, '\n')) return
  event.preventDefault()
  document.execCommand('insertText', false, text)
}
document.addEventListener('beforeinput', pasteWhatIsSeen, true)

// What is pasted is laid out before the page hears of it.
document.addEventListener('beforeinput', ({ target, data }) => noteText(target, data), true)

/** The field in which an input method is at work. */
let composedIn: EventTarget | null = null
document.addEventListener('compositionstart', ({ target }) => (composedIn = target), true)
document.addEventListener('compositionend', () => (composedIn = null), true)

/** The kit hears of a composed word when it is done. Until then each rendering would put back the text without it. */
const isOnlyRendered = (element: Element, previous: unknown, next: unknown) =>
  element === composedIn && previous === next

const renderer = createRenderer<Node, Element>({
  ...nodeOps,
  insert(child, parent, anchor) {
    if (child instanceof Text) noteText(parent, child.data)
    nodeOps.insert(child, parent, anchor)
  },
  setText(node, text) {
    noteText(node.parentNode, text)
    nodeOps.setText(node, text)
  },
  setElementText(element, text) {
    noteText(element, text)
    nodeOps.setElementText(element, text)
  },
  patchProp(element, key, previous, next, ...rest) {
    if (key === 'value' && isOnlyRendered(element, previous, next)) return
    if (TEXTS.has(key)) noteText(element, next)
    patchProp(element, key, previous, next, ...rest)
  },
})

/** Vue's `createApp` for pages whose texts may hold endless marks: `base.css` sets these as they stand. */
export function createApp(root: Component): App<Element> {
  const app = renderer.createApp(root)
  const { mount } = app
  app.mount = (place, ...others) => {
    // What stood there until now goes, as with Vue's own.
    if (place instanceof Element) place.replaceChildren()
    return mount(place, ...others)
  }
  return app
}

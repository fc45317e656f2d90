import { clamp } from '@shared/values'
import type { EditorView } from '@tiptap/pm/view'

interface Point {
  left: number
  top: number
}

/** Beyond the edge of the visible text; in full screen, the mouse can't leave it. */
function distanceBeyond(area: HTMLElement, { top: y }: Point): number {
  const { top, bottom } = area.getBoundingClientRect()
  return y - clamp(y, Math.max(top, 2), Math.min(bottom, innerHeight - 2))
}

/** The nearest point of the visible text. What is above it stands for its beginning, what is below for its end. */
function nearestInText(area: HTMLElement, text: Element, { left, top }: Point): Point {
  const box = text.getBoundingClientRect()
  const frame = area.getBoundingClientRect()
  const [first, last] = [Math.max(box.top, frame.top) + 1, Math.min(box.bottom, frame.bottom) - 1]
  const x = top < box.top ? box.left : top > box.bottom ? box.right : left
  return { left: clamp(x, box.left + 1, box.right - 1), top: clamp(top, first, last) }
}

/** The editor takes the word that ends at the place it is given, and for the left half of a letter that lies before it. */
function behindLetterAt(view: EditorView, { left, top }: Point, position: number): number {
  const { parent, parentOffset } = view.state.doc.resolve(position)
  const next = parent.textBetween(parentOffset, Math.min(parentOffset + 2, parent.content.size), '', ' ')
  if (!/^[\p{L}\p{N}_]/u.test(next)) return position
  const box = view.coordsAtPos(position, 1)
  return box.left <= left && box.top <= top && top <= box.bottom ? position + 1 : position
}

/**
 * The editor sets what the mouse selects, and scrolls to it as if it had been typed. Here the text stays under the mouse,
 * and scrolls while the button is held above or below it. A press in the margin belongs to the line beside it.
 */
export function guideMouse(area: HTMLElement, view: EditorView, signal: AbortSignal): void {
  let pressed: (Point & { clicks: number }) | undefined

  const find = view.posAtCoords.bind(view)
  view.posAtCoords = (point) => {
    if (!pressed) return find(point)
    const nearest = nearestInText(area, view.dom, point)
    const found = find(nearest)
    return found && pressed.clicks === 2 ? { ...found, pos: behindLetterAt(view, nearest, found.pos) } : found
  }
  view.setProps({ handleScrollToSelection: () => pressed !== undefined })

  function scroll(): void {
    if (!pressed) return
    const distance = distanceBeyond(area, pressed)
    if (distance) {
      area.scrollTop += Math.sign(distance) * Math.min(32, 4 + Math.abs(distance) / 8)
      const { left: clientX, top: clientY } = pressed
      document.dispatchEvent(new MouseEvent('mousemove', { clientX, clientY, buttons: 1 }))
    }
    requestAnimationFrame(scroll)
  }

  function press(event: MouseEvent): void {
    const { target, clientX, clientY } = event
    if (event.button !== 0 || !(target instanceof Element)) return
    if (!view.dom.contains(target)) {
      if (!target.contains(view.dom)) return
      // The keyboard stays in the text.
      event.preventDefault()
      const isOnScrollbar = clientX >= area.getBoundingClientRect().left + area.clientLeft + area.clientWidth
      if (!isOnScrollbar) view.dom.dispatchEvent(new MouseEvent('mousedown', event))
      return
    }
    if (!pressed) requestAnimationFrame(scroll)
    pressed = { left: clientX, top: clientY, clicks: event.detail }
  }

  function follow({ buttons, clientX, clientY }: MouseEvent): void {
    if (pressed) pressed = buttons ? { ...pressed, left: clientX, top: clientY } : undefined
  }

  const release = () => (pressed = undefined)
  area.addEventListener('mousedown', press, { capture: true, signal })
  area.addEventListener('dragstart', release, { signal })
  // Around the editor's own listeners, which stand at the document.
  window.addEventListener('mousemove', follow, { capture: true, signal })
  window.addEventListener('mouseup', release, { signal })
}

import type { EditorView } from '@tiptap/pm/view'

/** Brings a place of the text to the middle of the area that holds the editor. */
export function scrollToCentre(area: HTMLElement, view: EditorView, position: number): void {
  const box = view.coordsAtPos(position)
  const distance = (box.top + box.bottom) / 2 - area.getBoundingClientRect().top - area.clientHeight / 2
  const isCalm = window.matchMedia('(prefers-reduced-motion: reduce)').matches
  // Gliding through many pages only delays the answer.
  const behavior = isCalm || Math.abs(distance) > 2 * area.clientHeight ? 'instant' : 'smooth'
  area.scrollTo({ top: Math.max(0, area.scrollTop + distance), behavior })
}

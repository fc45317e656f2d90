import type { EditorView } from '@tiptap/pm/view'
import type { Ref } from 'vue'
import { whileShown } from './while-shown'

const isCalm = () => window.matchMedia('(prefers-reduced-motion: reduce)').matches

/** Brings a place of the text to the middle of the area that holds the editor. */
export function scrollToCentre(area: HTMLElement, view: EditorView, position: number): void {
  const box = view.coordsAtPos(position)
  const distance = (box.top + box.bottom) / 2 - area.getBoundingClientRect().top - area.clientHeight / 2
  // Gliding through many pages only delays the answer.
  const behavior = isCalm() || Math.abs(distance) > 2 * area.clientHeight ? 'instant' : 'smooth'
  area.scrollTo({ top: Math.max(0, area.scrollTop + distance), behavior })
}

/** How far a text is scrolled, told by a block: the heights of the paragraphs out of view are only estimates. */
export interface ReadingPlace {
  block: number
  /** From the top of the area to the top of the block. */
  offset: number
}

const topIn = (area: HTMLElement, block: Element) =>
  block.getBoundingClientRect().top - area.getBoundingClientRect().top

/** The first block that begins in view. */
export function readingPlaceOf(area: HTMLElement, view: EditorView): ReadingPlace | undefined {
  const blocks = view.dom.children
  let low = 0
  for (let high = blocks.length - 1; low < high; ) {
    const middle = (low + high) >> 1
    if (topIn(area, blocks[middle] ?? area) < 0) low = middle + 1
    else high = middle
  }
  const block = blocks[low]
  return block && { block: low, offset: topIn(area, block) }
}

export function returnToPlace(area: HTMLElement, view: EditorView, place: ReadingPlace | undefined): void {
  const block = place && view.dom.children[place.block]
  area.scrollTop = block ? area.scrollTop + topIn(area, block) - place.offset : 0
}

/** Brings an element of the text to `offset` below the top of the area. */
export function scrollToTop(area: HTMLElement, element: Element, offset: number): void {
  const distance = topIn(area, element) - offset
  const isFar = Math.abs(distance) > 2 * area.clientHeight
  area.scrollTo({ top: Math.max(0, area.scrollTop + distance), behavior: isFar || isCalm() ? 'instant' : 'smooth' })
  // Only now are the paragraphs around it set, and their heights no estimates any more.
  if (isFar) requestAnimationFrame(() => (area.scrollTop += topIn(area, element) - offset))
}

/** How far each list was scrolled, by its work, or search, and its name. */
const tops = new Map<string, number>()

/** Whoever comes back to a list finds it as he left it, also when it grows to its length a moment later. */
export function useKeptTop(list: Readonly<Ref<HTMLElement | null>>, name: string): void {
  whileShown((signal) => {
    const area = list.value
    if (!area) return
    const place = () => `${area.closest<HTMLElement>('[data-work]')?.dataset.work}/${name}`
    const top = tops.get(place()) ?? 0
    area.scrollTop = top
    let reached = area.scrollTop
    const growth = new ResizeObserver(() => {
      // The author, or what he has looked for, may be faster.
      if (area.scrollTop !== reached || reached >= top) return growth.disconnect()
      area.scrollTop = top
      reached = area.scrollTop
    })
    for (const part of area.children) growth.observe(part)
    area.addEventListener('scroll', () => tops.set(place(), area.scrollTop), { passive: true, signal })
    signal.addEventListener('abort', () => growth.disconnect())
  })
}

import { scrollToTop } from '@renderer/chapter-studio/pane/scrolling'
import type { EditorView } from '@tiptap/pm/view'
import { onBeforeUnmount, onMounted } from 'vue'
import { createHeadingFlash, headingElement, storyboardHeadings } from './headings'
import { useOpenStoryboard } from './use-open-storyboard'

/** Where the heading of a segment stands after a jump to it, from the top of the area. */
const HEADING_OFFSET = 96

/** Follows the segment that is read in the open storyboard, and jumps to one. */
export function useSegmentTracking(area: HTMLElement, view: EditorView): void {
  const storyboard = useOpenStoryboard()
  const flash = createHeadingFlash(view)
  const ending = new AbortController()
  const sizes = new ResizeObserver(scheduleMeasurement)
  let frame = 0
  /** Stays the active one until the author moves on: the last segments never reach the top of the area. */
  let jumpedTo: number | undefined
  /** False while the text still glides towards the heading. */
  let hasArrived = false

  function measure(): void {
    const { top, bottom } = area.getBoundingClientRect()
    const line = top + HEADING_OFFSET + 1
    const headings = storyboardHeadings(view.state)
    const topOf = (heading: (typeof headings)[number]) =>
      headingElement(view, heading)?.getBoundingClientRect().top ?? 0
    if (jumpedTo !== undefined) {
      const target = headings.find(({ videoNumber }) => videoNumber === jumpedTo)
      const isInView = !!target && topOf(target) >= top && topOf(target) < bottom
      hasArrived ||= isInView
      // The text also moves without a hand on it: when the editor is focused, or the window gets another size.
      if (isInView || !hasArrived) return
      jumpedTo = undefined
    }
    storyboard.activeVideo = (headings.findLast((heading) => topOf(heading) <= line) ?? headings[0])?.videoNumber
  }

  function scheduleMeasurement(): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(measure)
  }

  function jump(videoNumber: number): boolean {
    const heading = storyboardHeadings(view.state).find((one) => one.videoNumber === videoNumber)
    if (!heading) return false
    flash.start(videoNumber)
    const element = headingElement(view, heading)
    if (element) scrollToTop(area, element, HEADING_OFFSET)
    jumpedTo = videoNumber
    hasArrived = false
    scheduleMeasurement()
    storyboard.activeVideo = videoNumber
    return true
  }

  onMounted(() => {
    const listening = { passive: true, signal: ending.signal }
    area.addEventListener('scroll', scheduleMeasurement, listening)
    for (const type of ['wheel', 'pointerdown', 'keydown'] as const) {
      area.addEventListener(type, () => (jumpedTo = undefined), listening)
    }
    sizes.observe(area)
    sizes.observe(view.dom)
    storyboard.scrollToSegment = jump
    scheduleMeasurement()
  })
  onBeforeUnmount(() => {
    ending.abort()
    sizes.disconnect()
    cancelAnimationFrame(frame)
    flash.stop()
    storyboard.scrollToSegment = undefined
  })
}

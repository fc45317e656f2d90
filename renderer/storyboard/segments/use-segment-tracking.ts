import { scrollToTop } from '@renderer/design/scrolling'
import { parseStoryboardSegmentHeading } from '@shared/storyboard/segment-blocks'
import { type EditorState, Selection } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'
import { onBeforeUnmount, onMounted } from 'vue'
import { useOpenStoryboard } from './use-open-storyboard'

interface StoryboardHeading {
  videoNumber: number
  position: number
  size: number
}

function storyboardHeadings({ doc }: Pick<EditorState, 'doc'>): StoryboardHeading[] {
  const headings: StoryboardHeading[] = []
  doc.forEach((block, position) => {
    if (block.type.name !== 'heading' || block.attrs.level !== 2) return
    const videoNumber = parseStoryboardSegmentHeading(block.textContent)?.videoNumber
    if (videoNumber) headings.push({ videoNumber, position, size: block.nodeSize })
  })
  return headings
}

function headingElement(view: EditorView, { position }: StoryboardHeading): HTMLElement | undefined {
  const element = view.nodeDOM(position)
  return element instanceof HTMLElement ? element : undefined
}

const FLASH_MS = 900

/** Lights up one heading at a time, for a moment. */
function createHeadingFlash(view: EditorView) {
  let timer: ReturnType<typeof setTimeout> | undefined

  function stop(): void {
    if (timer === undefined) return
    clearTimeout(timer)
    timer = undefined
    if (!view.isDestroyed) view.setProps({ decorations: undefined })
  }

  function start(videoNumber: number): void {
    stop()
    // Asked for anew with every change of the text, so the mark stays at its heading.
    const decorations = (state: EditorState) => {
      const heading = storyboardHeadings(state).find((one) => one.videoNumber === videoNumber)
      if (!heading) return DecorationSet.empty
      const { position, size } = heading
      const mark = Decoration.node(position, position + size, { class: 'storyboard-heading-focus' })
      return DecorationSet.create(state.doc, [mark])
    }
    view.setProps({ decorations })
    timer = setTimeout(stop, FLASH_MS)
  }

  return { start, stop }
}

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

  const topOf = (heading: StoryboardHeading) => headingElement(view, heading)?.getBoundingClientRect().top ?? 0

  function measure(): void {
    if (jumpedTo !== undefined) return
    const line = area.getBoundingClientRect().top + HEADING_OFFSET + 1
    const headings = storyboardHeadings(view.state)
    storyboard.activeVideo = (headings.findLast((heading) => topOf(heading) <= line) ?? headings[0])?.videoNumber
  }

  function scheduleMeasurement(): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(measure)
  }

  /** The text may have moved before the author's hand did: the focus of the editor scrolls as well. */
  function moveOn(): void {
    if (jumpedTo === undefined) return
    const target = storyboardHeadings(view.state).find(({ videoNumber }) => videoNumber === jumpedTo)
    const { top, bottom } = area.getBoundingClientRect()
    const isInView = target && topOf(target) >= top && topOf(target) < bottom
    jumpedTo = undefined
    if (!isInView) scheduleMeasurement()
  }

  function jump(videoNumber: number): boolean {
    const heading = storyboardHeadings(view.state).find((one) => one.videoNumber === videoNumber)
    if (!heading) return false
    // The next key writes where the author looks.
    view.dispatch(view.state.tr.setSelection(Selection.near(view.state.doc.resolve(heading.position))))
    flash.start(videoNumber)
    const element = headingElement(view, heading)
    if (element) scrollToTop(area, element, HEADING_OFFSET)
    jumpedTo = videoNumber
    storyboard.activeVideo = videoNumber
    return true
  }

  onMounted(() => {
    const listening = { passive: true, signal: ending.signal }
    area.addEventListener('scroll', scheduleMeasurement, listening)
    for (const type of ['wheel', 'pointerdown', 'keydown'] as const) {
      area.addEventListener(type, moveOn, listening)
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

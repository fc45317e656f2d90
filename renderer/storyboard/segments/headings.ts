import { parseStoryboardSegmentHeading } from '@shared/storyboard/segment-blocks'
import type { EditorState } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'

export interface StoryboardHeading {
  videoNumber: number
  position: number
  size: number
}

export function storyboardHeadings({ doc }: Pick<EditorState, 'doc'>): StoryboardHeading[] {
  const headings: StoryboardHeading[] = []
  doc.forEach((block, position) => {
    if (block.type.name !== 'heading' || block.attrs.level !== 2) return
    const videoNumber = parseStoryboardSegmentHeading(block.textContent)?.videoNumber
    if (videoNumber) headings.push({ videoNumber, position, size: block.nodeSize })
  })
  return headings
}

export function headingElement(view: EditorView, { position }: StoryboardHeading): HTMLElement | undefined {
  const element = view.nodeDOM(position)
  return element instanceof HTMLElement ? element : undefined
}

const FLASH_MS = 900

/** Lights up one heading at a time, for a moment. */
export function createHeadingFlash(view: EditorView) {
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

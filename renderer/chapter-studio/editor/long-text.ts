import { Extension } from '@tiptap/core'
import { type EditorState, Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

const LONG_TEXT_FROM = 8000
const NEIGHBOURS = 2
const LONGEST_TRAIL = 40

/** The number of the block in which the present stretch of writing began. */
const TRAIL_START = new PluginKey<number>('longText')

const isLong = ({ doc }: EditorState) => doc.content.size >= LONG_TEXT_FROM
const headBlock = ({ selection }: EditorState) => selection.$head.index(0)

/** Giving a paragraph back to the browser costs a second layout, so those just written stay until the cursor leaves. */
function nextTrailStart(start: number, state: EditorState): number {
  const head = headBlock(state)
  return head >= start && head - start <= LONGEST_TRAIL ? start : head
}

/** The browser cannot put its cursor into a paragraph that is not set: those that a key can reach always are. */
function markWithinReach(state: EditorState): DecorationSet | undefined {
  if (!isLong(state)) return undefined
  const { doc, selection } = state
  const [head, anchor, last] = [headBlock(state), selection.$anchor.index(0), doc.childCount - 1]
  const stretches = [
    { from: 0, to: 0 },
    { from: anchor, to: anchor },
    { from: TRAIL_START.getState(state) ?? head, to: head },
    { from: last, to: last },
  ]
  const marks: Decoration[] = []
  doc.forEach((block, position, index) => {
    if (!stretches.some(({ from, to }) => index >= from - NEIGHBOURS && index <= to + NEIGHBOURS)) return
    marks.push(Decoration.node(position, position + block.nodeSize, { class: 'within-reach' }))
  })
  return DecorationSet.create(doc, marks)
}

/** Lets the browser leave the far paragraphs of a long text unset; see `editor.css`. */
export const LongTextExtension = Extension.create({
  name: 'longText',
  addProseMirrorPlugins: () => [
    new Plugin<number>({
      key: TRAIL_START,
      state: {
        init: (_, state) => headBlock(state),
        apply: (_, start, _before, state) => nextTrailStart(start, state),
      },
      props: { attributes: (state) => ({ class: isLong(state) ? 'long' : '' }), decorations: markWithinReach },
    }),
  ],
})

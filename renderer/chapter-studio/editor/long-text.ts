import { Extension } from '@tiptap/core'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

const LONG_TEXT_FROM = 8000
const NEIGHBOURS = 2

const isLong = ({ doc }: EditorState) => doc.content.size >= LONG_TEXT_FROM

/** The browser cannot put its cursor into a paragraph that is not set: those that a key can reach always are. */
function markWithinReach(state: EditorState): DecorationSet | undefined {
  if (!isLong(state)) return undefined
  const { doc, selection } = state
  const centres = [0, selection.$anchor.index(0), selection.$head.index(0), doc.childCount - 1]
  const marks: Decoration[] = []
  doc.forEach((block, position, index) => {
    if (centres.every((centre) => Math.abs(centre - index) > NEIGHBOURS)) return
    marks.push(Decoration.node(position, position + block.nodeSize, { class: 'within-reach' }))
  })
  return DecorationSet.create(doc, marks)
}

/** Lets the browser leave the far paragraphs of a long text unset; see `editor.css`. */
export const LongTextExtension = Extension.create({
  name: 'longText',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: { attributes: (state) => ({ class: isLong(state) ? 'long' : '' }), decorations: markWithinReach },
    }),
  ],
})

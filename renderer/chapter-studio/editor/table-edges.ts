import { type Command, Extension } from '@tiptap/core'
import { selectNodeBackward, selectNodeForward } from '@tiptap/pm/commands'
import { NodeSelection, Selection } from '@tiptap/pm/state'

/** By default the whole table would be selected, and the next key, perhaps the same one held down, would empty it. */
const intoTable =
  (select: typeof selectNodeBackward, direction: 1 | -1) =>
  (): Command =>
  ({ state, dispatch, tr }) => {
    if (!select(state, dispatch)) return false
    const { selection } = tr
    if (selection instanceof NodeSelection && selection.node.type.name === 'table')
      tr.setSelection(Selection.near(direction > 0 ? selection.$from : selection.$to, direction))
    return true
  }

/** Backspace behind a table and Delete in front of it lead into the nearest cell. */
export const TableEdgesExtension = Extension.create({
  name: 'tableEdges',
  addCommands: () => ({
    selectNodeBackward: intoTable(selectNodeBackward, -1),
    selectNodeForward: intoTable(selectNodeForward, 1),
  }),
})

// What is copied out of a manuscript, for the pages and programs in which authors publish it.
import { isClosingLine } from '@shared/storyboard/split-notices'
import { indentParagraphs } from '@shared/transfer/leaving-text'
import { DOMSerializer, Fragment, type Schema, Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { textOfSlice } from './selection'

/** Whoever gets a storyboard has no use for what the studio has noted below it, and goes on by. */
export function withoutClosingLines({ content, openStart, openEnd }: Slice): Slice {
  const left = content.content.filter(({ textContent }) => !isClosingLine(textContent))
  return left.length > 0 ? new Slice(Fragment.from(left), openStart, openEnd) : new Slice(content, openStart, openEnd)
}

const startsInsideParagraph = ({ state }: EditorView) => state.selection.$from.parentOffset > 0

/** The text of paragraphs is indented by blanks. A piece of one paragraph goes into other text, and stays as it is. */
export function copiedText(slice: Slice, view: EditorView, isProse: boolean): string {
  const text = textOfSlice(slice)
  if (!isProse || slice.content.childCount < 2) return text
  if (!startsInsideParagraph(view)) return indentParagraphs(text)
  const end = text.indexOf('\n')
  return text.slice(0, end) + indentParagraphs(text.slice(end))
}

/**
 * Formatted text is indented by its format: many fields of publishers do so by themselves, where blanks would double it.
 * They also drop paragraphs without anything in them, which part the scenes.
 */
export function createClipboardSerializer(schema: Schema, isProse: () => boolean): DOMSerializer {
  const { nodes, marks } = DOMSerializer.fromSchema(schema)
  return new (class extends DOMSerializer {
    override serializeFragment(fragment: Fragment, options?: { document?: Document }, target?: HTMLElement) {
      const copied = super.serializeFragment(fragment, options, target)
      // It calls itself for what stands within a block.
      if (target) return copied
      for (const paragraph of copied.querySelectorAll('p:empty')) paragraph.append(document.createElement('br'))
      for (const block of isProse() && fragment.childCount > 1 ? copied.children : []) {
        if (block instanceof HTMLParagraphElement && /^\S/.test(block.textContent)) block.style.textIndent = '2em'
      }
      return copied
    }
  })(nodes, marks)
}

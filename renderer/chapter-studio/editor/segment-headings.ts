import { Extension, InputRule } from '@tiptap/core'

/** "## ", or what the heading of a segment begins with as the page shows it: "视频编号 03｜". */
const HEADING = /^(?:(#{1,3}) |视频编号[ \t]*\d+[ \t]*[｜|])$/
const SEGMENT_LEVEL = 2

/**
 * The segments of a storyboard are known by their headings, so whoever parts one has to write a heading. In prose the
 * same characters are text: `isActive` says whether a storyboard is shown.
 */
export const SegmentHeadingsExtension = Extension.create<{ isActive(): boolean }>({
  name: 'segmentHeadings',
  addOptions: () => ({ isActive: () => false }),
  addInputRules() {
    const { isActive } = this.options
    const begin = new InputRule({
      find: HEADING,
      handler({ state: { tr, schema, selection }, range: { from, to }, match: [, marks] }) {
        const { heading, paragraph } = schema.nodes
        const { $from } = selection
        if (!isActive() || !heading || $from.depth !== 1 || $from.parent.type !== paragraph) return null
        if (marks) tr.delete(from, to)
        tr.setBlockType(from, from, heading, { level: marks?.length ?? SEGMENT_LEVEL })
      },
    })
    return [begin]
  },
})

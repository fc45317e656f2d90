import { normalizeDiffText } from './labeled-text'
import type { ProposalDiffFile } from './review-files'

type Patched = Pick<ProposalDiffFile, 'id' | 'action' | 'path' | 'oldText' | 'newText'>

function linesOf(text?: string): string[] {
  const normalized = normalizeDiffText(text)
  return normalized ? normalized.split('\n') : []
}

/** One hunk that removes the whole old text and adds the whole new one; the view pairs the lines. */
function writePatch({ id, action, path, oldText }: Patched, newLines: string[]): string {
  const removed = action === 'create' ? [] : linesOf(oldText)
  const added = action === 'delete' ? [] : newLines
  const oldPath = action === 'create' ? '/dev/null' : `a/${path}`
  const newPath = action === 'delete' ? '/dev/null' : `b/${path}`
  const mode = {
    create: 'new file mode 100644',
    delete: 'deleted file mode 100644',
    update: `index ${id.slice(0, 7).padEnd(7, '0')}..proposal 100644`,
  }
  return [
    `diff --git ${oldPath} ${newPath}`,
    mode[action],
    `--- ${oldPath}`,
    `+++ ${newPath}`,
    `@@ -1,${Math.max(removed.length, action === 'create' ? 0 : 1)} +1,${Math.max(added.length, 1)} @@`,
    ...removed.map((line) => `-${line}`),
    ...added.map((line) => `+${line}`),
    '',
  ].join('\n')
}

export const createUnifiedPatch = (file: Patched): string => writePatch(file, linesOf(file.newText))

/** The draft is not trimmed: the author sees the very lines that were typed. */
export const createDraftPatch = (file: Patched, draft: string): string => writePatch(file, draft.split(/\r\n?|\n/))

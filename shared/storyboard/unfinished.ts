import {
  decodeEntities,
  htmlTablesToMarkdown,
  isRichTextDocument,
  plainTextOfTag,
  replaceTags,
} from '@shared/text/plain-text'
import { inspectFenweiResumableBatch } from './fenwei-batches'
import { hasSplitNotice, isRecoveryCopy } from './split-notices'
import {
  inspectCompleteFineStoryboardDocument,
  inspectCompleteShotlistDocument,
  inspectFineStoryboardBatch,
  inspectShotlistBatch,
} from './unit-batches'

/** Headings keep their marks and comments stay, since batch markers are comments. Emphasis goes. */
function inspectionTextOfTag(tag: string): string {
  const level = /^<h([1-6])\b/i.exec(tag)?.[1]
  if (level) return `\n${'#'.repeat(Number(level))} `
  return tag.startsWith('<!--') ? tag : plainTextOfTag(tag)
}

/** Whether a stored split document, editor HTML or plain text, is a checkpoint or a recovery copy. */
export function isIncompleteScriptSplitDocument(content: string): boolean {
  const text = isRichTextDocument(content)
    ? decodeEntities(replaceTags(htmlTablesToMarkdown(content), inspectionTextOfTag))
    : content
  if (isRecoveryCopy(text)) return true

  const fine = inspectFineStoryboardBatch(text)
  const shotlist = inspectShotlistBatch(text)
  const batches = [inspectFenweiResumableBatch(text), fine, shotlist]
  if (batches.some((batch) => batch.requestsContinuation && !batch.hasFinalBatchDeclaration)) return true
  if (!hasSplitNotice(text)) return false

  // A notice that was left behind does not outweigh a document that covers its whole index.
  const covers = (index: number[], inspect: typeof inspectCompleteShotlistDocument) =>
    index.length > 0 && inspect(text, index).valid
  return (
    !covers(fine.indexedUnitNumbers, inspectCompleteFineStoryboardDocument) &&
    !covers(shotlist.indexedUnitNumbers, inspectCompleteShotlistDocument)
  )
}

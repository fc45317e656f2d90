import type { CloudWorkspaceConflict } from '@shared/cloud-sync/conflicts'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, trimmedText } from '@shared/values'

type ChapterConflict = Pick<CloudWorkspaceConflict, `${'local' | 'remote'}${'Payload' | 'Deleted'}`>

/** What one side of a conflict says, to be read and compared. */
export function canonicalConflictPayloadText(conflict: ChapterConflict, side: 'local' | 'remote'): string {
  if (conflict[`${side}Deleted`]) return side === 'local' ? '本机已删除这份正文' : '团队云已删除这份正文'
  const payload = conflict[`${side}Payload`]
  const content = trimmedText(asRecord(payload).content)
  return content ? getPlainTextFromEditorContent(content) : JSON.stringify(payload ?? null, null, 2)
}

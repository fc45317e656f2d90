import { CHAPTER_STATUS_LABELS, knownChapterStatus } from '@shared/chapters/status'
import type { CloudWorkspaceConflict } from '@shared/cloud-sync/conflicts'
import { formatChapterWordTargetLabel } from '@shared/outline/word-targets'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, asText, trimmedText } from '@shared/values'

type ChapterConflict = Pick<CloudWorkspaceConflict, `${'local' | 'remote'}${'Payload' | 'Deleted'}`>

/** What else of a chapter goes with the text that is chosen. */
const BESIDE_THE_TEXT: Record<string, [label: string, shown: (value: string) => string]> = {
  title: ['标题', trimmedText],
  summary: ['概要', trimmedText],
  status: ['状态', (status) => CHAPTER_STATUS_LABELS[knownChapterStatus(status)]],
  wordTarget: ['预估字数', formatChapterWordTargetLabel],
  humanizedContent: ['去 AI 版本', getPlainTextFromEditorContent],
}

/** What one side of a conflict says, to be read and compared. */
export function canonicalConflictPayloadText(conflict: ChapterConflict, side: 'local' | 'remote'): string {
  if (conflict[`${side}Deleted`]) return side === 'local' ? '本机已删除这份正文' : '团队云已删除这份正文'
  const content = trimmedText(asRecord(conflict[`${side}Payload`]).content)
  const text = getPlainTextFromEditorContent(content) || '（正文为空）'
  const [local, remote] = [conflict.localPayload, conflict.remotePayload].map(asRecord)
  const others = Object.entries(BESIDE_THE_TEXT).flatMap(([field, [label, shown]]) => {
    const sides = { local: shown(asText(local?.[field])), remote: shown(asText(remote?.[field])) }
    return sides.local === sides.remote ? [] : `${label}：${sides[side] || '（空）'}`
  })
  return others.length > 0 ? `${others.join('\n')}\n\n${text}` : text
}

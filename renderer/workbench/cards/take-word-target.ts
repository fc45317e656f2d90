import { normalizeOutlineWordTarget, wordsIn } from '@shared/outline/word-targets'
import type { ProjectKind } from '@shared/projects/types'
import type { MessageApi } from 'naive-ui'

/** Once it is typed whole: 1.5万 and 3000-4000 mean something else digit by digit. An episode can't have every length. */
export function takeWordTarget(
  form: { wordTarget: string },
  kind: ProjectKind,
  message: Pick<MessageApi, 'warning'>,
): void {
  const typed = form.wordTarget.trim()
  if (!typed) return
  form.wordTarget = normalizeOutlineWordTarget(typed, kind)
  if (form.wordTarget !== wordsIn(typed)) message.warning(`这里不能填“${typed}”，现在是 ${form.wordTarget}`)
}

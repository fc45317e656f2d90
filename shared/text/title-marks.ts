// What a title says of its text.
const MARK = '冲突副本'
const HUMANIZED = '去 AI 版'

/** For a text that lives on beside the one that took its place. */
export const conflictCopyTitle = (title: string) => `${title}（${MARK}）`

/** For a de-AI text among the versions of its chapter. */
export const humanizedTitle = (title: string) => `${title}（${HUMANIZED}）`

/** The title without what it says of its text. */
export const titleBeforeMark = (title: string) => title.replace(new RegExp(`(?:（(?:${MARK}|${HUMANIZED})）)+$`), '')

export const isConflictCopy = ({ title }: { title: string }) => title.includes(`（${MARK}）`)

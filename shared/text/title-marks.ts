// What a title says of its text.
import { readUnitTitle } from './unit-titles'

const MARK = '冲突副本'
const HUMANIZED = '去 AI 版'
const MARKS = new RegExp(`(?:（(?:${MARK}|${HUMANIZED})）)*$`)

type Titled = { title: string }

/** For a text that lives on beside the one that took its place. */
export const conflictCopyTitle = (title: string) => `${title}（${MARK}）`

/** For a de-AI text among the versions of its chapter. */
export const humanizedTitle = (title: string) => `${title}（${HUMANIZED}）`

/** Of a document or a version. Which chapters are copies, `chaptersOfBook` alone tells. */
export const isConflictCopy = ({ title }: Titled & { outlineItemId?: never }) => title.includes(`（${MARK}）`)

const marksOf = (title: string) => MARKS.exec(title)?.[0] ?? ''
const countHumanized = ({ title }: Titled) => marksOf(title).split(HUMANIZED).length

/** Whether a version holds the de-AI text. An author may have called the chapter so himself: there it has the mark twice. */
export const isHumanizedVersion = (version: Titled, chapter: Titled) =>
  countHumanized(version) > countHumanized(chapter)

/** What a version calls its chapter, which keeps the number and the marks that it has by now. */
export function titleInVersion(version: Titled, chapter: Titled): string {
  const [held, own] = [version.title, chapter.title].map(readUnitTitle)
  const title = own && held?.unit === own.unit ? own.label + held.rest : version.title
  return title.replace(MARKS, '') + marksOf(chapter.title)
}

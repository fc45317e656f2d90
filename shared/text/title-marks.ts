// What a title says of its text.
import { readUnitTitle } from './unit-titles'

const COPY = '（冲突副本）'
const HUMANIZED = '（去 AI 版）'

type Titled = { title: string }

/** For a text that lives on beside the one that took its place. */
export const conflictCopyTitle = (title: string) => title + COPY

/** For a de-AI text among the versions of its chapter. */
export const humanizedTitle = (title: string) => title + HUMANIZED

/** Of a document or a version. Which chapters are copies, `chaptersOfBook` alone tells. */
export const isConflictCopy = ({ title }: Titled & { outlineItemId?: never }) => title.includes(COPY)

/** Whether its author has taken the mark away. What was kept of a deleted episode takes no number until then. */
export const isGivenBack = (held: Titled, next: Titled) =>
  isConflictCopy({ title: held.title }) && !isConflictCopy({ title: next.title })

/** Whether a version holds the de-AI text. Of an older one only its title says so. */
export const isHumanizedVersion = ({ isHumanized, title }: Titled & { isHumanized?: boolean }) =>
  isHumanized ?? title.endsWith(HUMANIZED)

/** What a version calls its chapter, which keeps its present number, and stays a copy or none. */
export function titleInVersion(version: Titled, chapter: Titled): string {
  const [held, own] = [version.title, chapter.title].map(readUnitTitle)
  const title = own && held?.unit === own.unit ? own.label + held.rest : version.title
  return title.replaceAll(COPY, '') + (isConflictCopy(chapter) ? COPY : '')
}

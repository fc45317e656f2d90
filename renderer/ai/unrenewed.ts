// What a batch was to make anew and has not, since it failed, was stopped or cut off: the old one still stands there, and
// would pass for finished.
import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { asText } from '@shared/values'

const kept = createKeptList('plotvane:unrenewed', ({ id, projectId, mark }) =>
  useAppStore().projects.some((project) => project.id === projectId)
    ? { id: asText(id), projectId: asText(projectId), mark: asText(mark) }
    : undefined,
)

/** Each with a mark that tells the old one from any other that takes its place, also from its corrected self. */
export const noteUnrenewed = (projectId: string, marks: readonly (readonly [id: string, mark: string])[]): void =>
  void kept.keep(...marks.map(([id, mark]) => ({ id, projectId, mark })))

/** For what stays beside its new version. */
export const noteRenewed = (id: string): void => kept.forget(id)

/** Answers for many at once. */
export function findUnrenewed(): (id: string, mark: string) => boolean {
  const marks = new Map(kept.list().map(({ id, mark }) => [id, mark]))
  return (id, mark) => marks.get(id) === mark
}

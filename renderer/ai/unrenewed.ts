// What a batch was to make anew and has not, since it failed, was stopped or cut off: the old one still stands there, and
// would pass for finished.
import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { asText } from '@shared/values'

/** Each with a mark that tells the old one from any other that takes its place, also from its corrected self. */
export type Marks = readonly (readonly [id: string, mark: string])[]

export function createKeptMarks(name: string) {
  const kept = createKeptList(name, ({ id, projectId, mark, source }) =>
    useAppStore().projects.some((project) => project.id === projectId)
      ? { id: asText(id), projectId: asText(projectId), mark: asText(mark ?? source) }
      : undefined,
  )
  return {
    keep: (projectId: string, marks: Marks) => void kept.keep(...marks.map(([id, mark]) => ({ id, projectId, mark }))),
    forget: kept.forget,
    /** Asked once for many. */
    read: (): ReadonlyMap<string, string> => new Map(kept.list().map(({ id, mark }) => [id, mark])),
  }
}

const unrenewed = createKeptMarks('plotvane:unrenewed')
export const noteUnrenewed = unrenewed.keep
/** For what stays beside its new version. */
export const noteRenewed = unrenewed.forget
export const readUnrenewed = unrenewed.read

/** Answers for many at once. */
export function findUnrenewed(): (id: string, mark: string) => boolean {
  const marks = readUnrenewed()
  return (id, mark) => marks.get(id) === mark
}

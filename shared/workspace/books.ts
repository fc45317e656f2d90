// The books of a payload. It says nothing of a listed project that has no workspace in it.
import { ofProjects } from '@shared/chapters/chapter-key'
import type { WorkspacePayload } from './types'

type Workspaces = WorkspacePayload['workspaces']
type Takes = (projectId: string) => boolean

export const booksOf = (workspaces: Workspaces, takes: Takes): Workspaces =>
  Object.fromEntries(Object.entries(workspaces).filter(([projectId]) => takes(projectId)))

/** The payload with no other books than these. */
export function withBooks<Payload extends WorkspacePayload>(payload: Payload, takes: Takes): Payload {
  const { __coldChapterIds, __chapterWordCounts } = payload
  const isTaken = ofProjects(takes)
  return {
    ...payload,
    workspaces: booksOf(payload.workspaces, takes),
    ...(__coldChapterIds && { __coldChapterIds: __coldChapterIds.filter(isTaken) }),
    ...(__chapterWordCounts && {
      __chapterWordCounts: Object.fromEntries(Object.entries(__chapterWordCounts).filter(([key]) => isTaken(key))),
    }),
  }
}

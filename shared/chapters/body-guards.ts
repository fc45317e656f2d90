// Pages load chapter bodies on demand, so what they send may lack text that storage holds. These guards keep it.
import { formatProjectWordCount } from '@shared/projects/display'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asRecord, asText, isRecord, recordList, type UnknownRecord } from '@shared/values'
import { readColdChapterKeys } from '@shared/workspace/envelope'
import type { WorkspacePayload } from '@shared/workspace/types'
import { chapterKey } from './chapter-key'

/** The stored body of a chapter; nothing when there is no such chapter. Asked only for bodies that arrive empty. */
export type StoredBodyReader = (projectId: string, chapterId: string) => string | undefined

export function assertChapterContentDoesNotBecomeEmpty(
  storedBody: StoredBodyReader,
  projectId: string,
  chapterId: string,
  incomingContent: unknown,
): void {
  if (getChapterCharacterCount(incomingContent) > 0) return
  if (getChapterCharacterCount(storedBody(projectId, chapterId)) > 0) {
    throw new Error(`拒绝清空已有剧本正文：${chapterId}`)
  }
}

/** The list itself when `change` gives every entry back. */
function mapChanged<T>(entries: T[], change: (entry: T) => T): T[] {
  const changed = entries.map(change)
  return changed.every((entry, index) => entry === entries[index]) ? entries : changed
}

/** Empty bodies take their stored text, and every project's word count follows its bodies. */
export function preserveNonEmptyChapterBodiesForSnapshotWrite(
  storedBody: StoredBodyReader,
  payload: WorkspacePayload,
): WorkspacePayload {
  const totals = new Map<string, number>()
  const entries = Object.entries(payload.workspaces)
  const repaired = mapChanged(entries, (entry) => {
    const [projectId, workspace] = entry
    let total = 0
    const chapters = mapChanged(workspace.chapters, (chapter) => {
      const ownCount = getChapterCharacterCount(chapter.content)
      const content = ownCount > 0 ? '' : (storedBody(projectId, chapter.id) ?? '')
      const storedCount = getChapterCharacterCount(content)
      total += ownCount + storedCount
      return storedCount > 0 ? { ...chapter, content } : chapter
    })
    totals.set(projectId, total)
    return chapters === workspace.chapters ? entry : ([projectId, { ...workspace, chapters }] satisfies typeof entry)
  })
  const projects = mapChanged(payload.projects, (project) => {
    const total = totals.get(project.id)
    const wordCount = total === undefined ? project.wordCount : formatProjectWordCount(total)
    return wordCount === project.wordCount ? project : { ...project, wordCount }
  })
  if (repaired === entries && projects === payload.projects) return payload
  return { ...payload, projects, workspaces: Object.fromEntries(repaired) }
}

/** Puts the stored bodies of the chapters named cold back into a payload as it was received. */
export function hydrateColdChapterBodiesForLegacySave(storedBody: StoredBodyReader, payload: unknown): unknown {
  const coldKeys = readColdChapterKeys(payload)
  if (coldKeys.size === 0 || !isRecord(payload) || !isRecord(payload.workspaces)) return payload
  const hydrate = (projectId: string, chapter: UnknownRecord) => {
    const id = asText(chapter.id)
    if (!coldKeys.has(chapterKey(projectId, id)) || getChapterCharacterCount(chapter.content) > 0) return chapter
    return { ...chapter, content: storedBody(projectId, id) ?? chapter.content }
  }
  const workspaces = Object.entries(payload.workspaces).map(([projectId, value]) => {
    const workspace = asRecord(value)
    const chapters = recordList(workspace.chapters).map((chapter) => hydrate(projectId, chapter))
    return [projectId, { ...workspace, chapters }]
  })
  return { ...payload, workspaces: Object.fromEntries(workspaces) }
}

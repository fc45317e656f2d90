import { join } from 'node:path'
import { writeFileAtomicSync } from '@main/support/atomic-file'
import { sha256Of } from '@main/support/file-digests'
import { sqliteErrorKind } from '@main/support/sqlite'
import type { WorkspacePayload } from '@shared/workspace/types'

/**
 * For changes that the database refuses as a whole: writes them project by project, and keeps those that no later try
 * could write in a file. Answers the sentence for the author, if any were left.
 */
export function writeProjectByProject(
  payload: WorkspacePayload,
  storedIds: ReadonlySet<string>,
  write: (part: WorkspacePayload) => void,
  dataDirectory: string,
): string | undefined {
  const workspacesOf = (ids: string[]) =>
    Object.fromEntries(Object.entries(payload.workspaces).filter(([id]) => ids.includes(id)))
  // The stored projects go first: an id that stands twice belongs to the one that had it.
  const projects = payload.projects.toSorted((a, b) => Number(storedIds.has(b.id)) - Number(storedIds.has(a.id)))
  const written = new Set(storedIds)
  const refused = projects.filter(({ id }) => {
    try {
      const listed = payload.projects.filter((project) => project.id === id || written.has(project.id))
      write({ ...payload, projects: listed, workspaces: workspacesOf([id]) })
      written.add(id)
      return false
    } catch (error) {
      if (sqliteErrorKind(error) !== 'constraint') throw error
      return true
    }
  })
  if (refused.length === 0 && projects.length > 0) return undefined

  const text = JSON.stringify(
    { ...payload, projects: refused, workspaces: workspacesOf(refused.map(({ id }) => id)) },
    null,
    2,
  )
  const file = join(dataDirectory, 'unsaved', `${sha256Of(text).slice(0, 16)}.json`)
  writeFileAtomicSync(file, text)
  const titles = refused.map(({ title }) => `《${title}》`).join('')
  return `${titles}有修改与已有数据冲突，无法写入数据库，已另存到 ${file}；其他作品已正常保存。`
}

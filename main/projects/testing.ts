import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { aChapter, aCharacter, aParallelDocument, aVersion, aVolume, aWorkspace } from '@shared/testing/builders'
import type { ProjectWorkspace } from '@shared/workspace/types'

export const portraitOf = (projectId: string) => `assets/projects/${projectId}/characters/${projectId}-hero/1.png`

/** A small book whose record ids all begin with its own. */
export function aBook(
  projectId: string,
  { chapterCount = 2, portrait = portraitOf(projectId) } = {},
): ProjectWorkspace {
  const chapterId = `${projectId}-c1`
  const volumeId = `${projectId}-v1`
  return aWorkspace({
    outlineVolumes: [aVolume({ id: volumeId })],
    chapters: Array.from({ length: chapterCount }, (_, index) =>
      aChapter({ id: `${projectId}-c${index + 1}`, volumeId, content: `<p>正文${index + 1}</p>` }),
    ),
    chapterVersions: [aVersion({ id: `${projectId}-version`, chapterId })],
    chapterParallelDocuments: [aParallelDocument({ id: `${projectId}-storyboard`, chapterId })],
    characters: [aCharacter({ id: `${projectId}-hero`, characterImages: [portrait] })],
  })
}

/** The bytes of every file below the folder but the databases, by relative path. */
export function filesUnder(folder: string): Record<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/\.(?:db|sqlite)(?:-wal|-shm)?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
  return Object.fromEntries(files.map((file) => [relative(folder, file), readFileSync(file, 'latin1')]))
}

/** Every row of every table as one line of text that begins with the table's name. */
export function dumpRows(query: (sql: string) => unknown[]): string[] {
  const tables = query("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
  return (tables as { name: string }[]).flatMap(({ name }) =>
    query(`SELECT rowid, * FROM ${name}`).map((row) => `${name} ${JSON.stringify(row)}`),
  )
}

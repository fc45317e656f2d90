import type { SqliteDatabase } from '@main/support/sqlite'
import { CARD_LISTS, columnOf, fileFieldsOf, filesOfRow } from '@shared/images/file-fields'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import { IMAGE_ENTITY_TYPES, type ImageEntityType } from '@shared/images/types'
import { asRecord, groupBy, isOneOf, parseJson } from '@shared/values'
import type { NewImages } from '@shared/workspace/patch'
import { TABLES } from './rows/tables'

/** The lists in which an author adds pictures. */
const listsOf = (type: ImageEntityType) => fileFieldsOf(type).filter(({ collection }) => collection)

const imagesIn = (type: ImageEntityType, cells: unknown): string[] =>
  normalizeWorkspaceImagePaths(filesOfRow(type, asRecord(parseJson(cells)), listsOf(type)).map(({ path }) => path))

/**
 * Tells of the pictures that get into a project's records, whoever writes them: soon after, and once for all that come
 * together. In a project that comes as a whole, none is new.
 */
export function reportNewImages(
  db: SqliteDatabase,
  listener: (projectId: string, newImages: NewImages[]) => void,
): void {
  let noted: (NewImages & { projectId: string })[] = []
  const made = new Set<string>()
  const soon = () => void (noted.length === 0 && made.size === 0 && setImmediate(tell))

  function tell(): void {
    const told = noted.filter(({ projectId }) => !made.has(projectId))
    noted = []
    made.clear()
    for (const [projectId, additions] of groupBy(told, (addition) => addition.projectId))
      listener(
        projectId,
        additions.map(({ projectId: _, ...addition }) => addition),
      )
  }

  db.function('note_made_project', (projectId: unknown) => {
    soon()
    made.add(String(projectId))
    return null
  })
  db.function('note_images', (type: unknown, projectId: unknown, id: unknown, before: unknown, after: unknown) => {
    if (!isOneOf(type, IMAGE_ENTITY_TYPES)) return null
    const known = new Set(imagesIn(type, before))
    const imagePaths = imagesIn(type, after).filter((path) => !known.has(path))
    if (imagePaths.length === 0) return null
    soon()
    noted.push({ projectId: String(projectId), entityType: type, entityId: String(id), imagePaths })
    return null
  })

  db.exec(`CREATE TEMP TRIGGER note_made_projects AFTER INSERT ON main.projects
    BEGIN SELECT note_made_project(NEW.id); END`)
  for (const type of IMAGE_ENTITY_TYPES) {
    const { name } = TABLES[CARD_LISTS[type]]
    const columns = [...new Set(listsOf(type).map(columnOf))]
    const cellsOf = (row: 'OLD' | 'NEW') => `json_object(${columns.map((column) => `'${column}', ${row}.${column}`)})`
    const [before, after] = [cellsOf('OLD'), cellsOf('NEW')]
    const note = (known: string) => `SELECT note_images('${type}', NEW.project_id, NEW.id, ${known}, ${after})`
    db.exec(`CREATE TEMP TRIGGER note_images_of_new_${name} AFTER INSERT ON main.${name}
        BEGIN ${note("'{}'")}; END;
      CREATE TEMP TRIGGER note_images_of_${name} AFTER UPDATE OF ${columns}
        ON main.${name} WHEN ${before} <> ${after} BEGIN ${note(before)}; END`)
  }
}

import type { SqliteDatabase } from '@main/support/sqlite'
import { workspaceEntityImagePaths } from '@shared/images/payload-images'
import { IMAGE_ENTITY_TYPES, type ImageEntityType } from '@shared/images/types'
import { asList, groupBy, isOneOf, parseJson } from '@shared/values'
import type { NewImages } from '@shared/workspace/patch'

interface Source {
  table: string
  /** The record's fields that hold pictures, and their columns. */
  columns: Record<string, string>
}

const SOURCES: Record<ImageEntityType, Source> = {
  character: {
    table: 'characters',
    columns: { characterImages: 'character_images_json', appearanceVariants: 'appearance_variants_json' },
  },
  scene_location: {
    table: 'scene_locations',
    columns: { sceneImages: 'scene_images_json', colorPaletteImages: 'color_palette_images_json' },
  },
  scene_family: { table: 'scene_families', columns: { spatialBlueprint: 'spatial_blueprint_json' } },
  prop_item: { table: 'prop_items', columns: { propImages: 'prop_images_json' } },
}

const cellsOf = (row: 'OLD' | 'NEW', { columns }: Source) =>
  `json_array(${Object.values(columns).map((column) => `${row}.${column}`)})`

function imagesIn(entityType: ImageEntityType, cells: unknown): string[] {
  const values = asList(parseJson(cells))
  const fields = Object.keys(SOURCES[entityType].columns).map((field, index) => [field, parseJson(values[index])])
  return workspaceEntityImagePaths(entityType, Object.fromEntries(fields))
}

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
    const source = SOURCES[type]
    const [before, after] = [cellsOf('OLD', source), cellsOf('NEW', source)]
    const note = (known: string) => `SELECT note_images('${type}', NEW.project_id, NEW.id, ${known}, ${after})`
    db.exec(`CREATE TEMP TRIGGER note_images_of_new_${source.table} AFTER INSERT ON main.${source.table}
        BEGIN ${note("'[]'")}; END;
      CREATE TEMP TRIGGER note_images_of_${source.table} AFTER UPDATE OF ${Object.values(source.columns)}
        ON main.${source.table} WHEN ${before} <> ${after} BEGIN ${note(before)}; END`)
  }
}

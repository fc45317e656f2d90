// Which files belong to an archive, and to which of its modules.
import { filesNamedBy } from '@shared/images/file-fields'
import { isAssetRelativePath } from '@shared/images/references'
import type { ProjectRecord } from '@shared/projects/types'
import { uniqueTrimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { ARCHIVED_FIELDS } from './fields'
import type { ModuleSelection, ProjectArchiveModule } from './modules'

export const referenceTextEntry = (workId: string) => `assets/reference-novels/${workId}.txt`

/** The files that the records name, wherever they lie. Those in the project's own folder travel in any case. */
export function collectAppAssetPaths(project: ProjectRecord, workspace: ProjectWorkspace): string[] {
  const records: [type: string, value: unknown][] = [
    ['project', project],
    ['character', workspace.characters],
    ['scene_family', workspace.sceneFamilies],
    ['scene_location', workspace.sceneLocations],
    ['prop_item', workspace.propItems],
    [
      'chapter_asset_association',
      workspace.chapters.map((chapter) => ({ overrides: chapter.assetAssociationOverrides })),
    ],
    ['visual_style_profile', workspace.visualStyleProfile],
  ]
  const files = records.flatMap(([type, value]) => filesNamedBy(type, value))
  return uniqueTrimmedList(files.flatMap(({ path, field }) => (field.kind ? path : []))).filter(isAssetRelativePath)
}

const MODULES_OF_FOLDER = new Map<string | undefined, readonly ProjectArchiveModule[]>([
  ['covers', ['project']],
  ['characters', ['characters']],
  ['scenes', ['scenes']],
  ['props', ['props']],
  ['episodes', ['chapters']],
  ['visual-style', ARCHIVED_FIELDS.visualStyleProfile.modules],
])

/** For a path `assets/projects/<id>/<folder>/…`. */
export function isInSelectedFolder(path: string, selected: ModuleSelection): boolean {
  const modules = MODULES_OF_FOLDER.get(path.split('/')[3]) ?? ['referenceNovelAssets']
  return modules.some((module) => selected.has(module))
}

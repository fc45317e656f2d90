// Which files belong to an archive, and to which of its modules.
import { isAssetRelativePath } from '@shared/images/references'
import type { ProjectRecord } from '@shared/projects/types'
import { uniqueTrimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { ARCHIVED_FIELDS } from './fields'
import type { ModuleSelection, ProjectArchiveModule } from './modules'

export const referenceTextEntry = (workId: string) => `assets/reference-novels/${workId}.txt`

/** The files that the records name, wherever they lie. Those in the project's own folder travel in any case. */
export function collectAppAssetPaths(project: ProjectRecord, workspace: ProjectWorkspace): string[] {
  const style = workspace.visualStyleProfile
  return uniqueTrimmedList([
    project.cover,
    ...project.coverHistory.map(({ cover }) => cover),
    ...workspace.characters.flatMap((character) => [
      ...character.characterImages,
      ...character.appearanceVariants.flatMap(({ images }) => images),
      character.voiceReference?.audioPath,
      ...character.voiceReferenceHistory.map(({ audioPath }) => audioPath),
    ]),
    ...workspace.sceneFamilies.flatMap(({ colorPaletteImages }) => colorPaletteImages),
    ...workspace.sceneLocations.flatMap((scene) => [...scene.sceneImages, ...scene.colorPaletteImages]),
    ...workspace.propItems.flatMap(({ propImages }) => propImages),
    ...workspace.chapters.flatMap((chapter) =>
      chapter.assetAssociationOverrides.temporaryImages.map(({ path }) => path),
    ),
    ...(style?.references ?? []).flatMap(({ sourcePath, cleanPath }) => [sourcePath, cleanPath]),
    style?.projectPalette?.imagePath,
    ...(style?.projectPalette?.earlierCards ?? []).map(({ imagePath }) => imagePath),
  ]).filter(isAssetRelativePath)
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

import { createEmptyAssetExtractionState } from '@shared/extraction/state'
import { normalizeProjectRecord } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'
import { isRecord } from '@shared/values'
import { normalizeVisualStyleProfile } from '@shared/visual-style/normalize-profile'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type Codec, defineCodec, filledList, flag, json, list, objectOrNull, optionalObject, text } from './codec'

const projectColumns = defineCodec<ProjectRecord>({
  id: text,
  title: text,
  genre: text,
  projectKind: text,
  novelLength: text,
  wordCount: text,
  lastEdited: text,
  cover: text,
  targetPlatform: text,
  dramaMode: text,
  dramaLanguage: text,
  coverHistory: list,
  writingStylePresetId: text,
  writingStylePrompt: text,
  novelWorkflowStages: list,
  projectSkills: list,
  chapterAssistantTemplates: list,
  selectedReferenceWorkIds: { ...list, column: 'reference_works_json' },
  storyboardCreative: optionalObject,
  formerIds: filledList,
})

export const projectCodec: Codec<ProjectRecord> = {
  toRow: projectColumns.toRow,
  fromRow: (row) => normalizeProjectRecord(projectColumns.fromRow(row)),
}

type WorkspaceSettings = Pick<
  ProjectWorkspace,
  | 'characterUnifiedPrefix'
  | 'sceneUnifiedPrefix'
  | 'sceneGraphAutoModeEnabled'
  | 'propUnifiedPrefix'
  | 'visualStyleProfile'
  | 'fusionWorkspace'
  | 'assetExtractionState'
>

export const workspaceSettingsCodec = defineCodec<WorkspaceSettings>({
  characterUnifiedPrefix: text,
  sceneUnifiedPrefix: text,
  sceneGraphAutoModeEnabled: { ...flag, read: (cell) => cell === 1 },
  propUnifiedPrefix: text,
  visualStyleProfile: json(null, normalizeVisualStyleProfile),
  fusionWorkspace: objectOrNull,
  assetExtractionState: json(createEmptyAssetExtractionState(), (state) =>
    isRecord(state) ? state : createEmptyAssetExtractionState(),
  ),
})

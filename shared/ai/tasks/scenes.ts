import type { SceneArtContext } from '@shared/scenes/art-context'
import type { EvidenceSnippet, SceneAssetState, SceneFacts, SceneFamilyRecord } from '@shared/scenes/types'
import type { ProjectContext, StoryContext, Task } from './common'

export interface SceneVisualDescriptionContext
  extends ProjectContext,
    Pick<StoryContext, 'worldviewTitles' | 'worldviewEntries' | 'knowledgeDocuments'>,
    Partial<SceneArtContext> {
  /** Asks for the four-panel format; force its skill too. */
  sceneGraphAutoMode?: boolean
  sceneName: string
  sceneType?: string
  sceneDescription?: string
  sceneFamily?: SceneFamilyRecord
  sceneFamilyRole?: string
  sceneAssetState?: Partial<SceneAssetState>
  sceneFacts?: SceneFacts
  sceneTags?: readonly string[]
  chapterTitles?: readonly string[]
  currentVisualDescription?: string
  userSceneVisualRequirement?: string
  evidence?: readonly EvidenceSnippet[]
}

export interface SceneTasks {
  'scene-visual-description': Task<SceneVisualDescriptionContext, { visualDescription: string }>
}

// The outlines and scripts of a fusion project, and the opening material that is derived from them.
import type { AdaptationToneProfile } from '@shared/adaptation/run-types'
import type {
  FusionEpisodeOutline,
  FusionEpisodeScript,
  FusionReverseStageId,
  FusionWorkspaceState,
} from '@shared/fusion/types'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { UnknownRecord } from '@shared/values'
import type { Excerpts, ProjectContext, StoryContext, Task } from './common'
import type { ChapterOpening } from './writing'

/** Lists of what the studio has cut down for the prompt. The model reads them as they are. */
type Material = readonly object[]

interface FusionSettings extends ProjectContext {
  adaptationMode?: FusionWorkspaceState['adaptationMode']
  targetPlatform?: string
}

interface FusionMaterial extends FusionSettings, StoryContext {
  adaptationStageContract?: Material
  adaptationRelationshipLedger?: Material
  sourceChapterRanges?: Material
  sourceEvidence?: Material
  sourceDialogueQuotes?: Material
  characterMergeLedger?: Material
  /** Who was merged away, and into whom. */
  forbiddenCharacters?: readonly string[]
  continuityLedger?: string
  projectTitle?: string
  projectConstraints?: Excerpts<KnowledgeDocument>
  /** Where the project counts otherwise than the board. */
  numberNote?: string
  /** Of the next episode, where it is written. */
  textBehind?: ChapterOpening | null
  /** Each with the former and the present name. */
  renamedCharacters?: readonly string[]
  /** What the scripts that are already in the project have established. */
  continuitySnapshot?: object | null
  /** Of the whole work, as its author has set it. */
  targetEpisodeCount?: number
  /** No plot of the adapted book is left for later episodes. */
  endsPlots?: boolean
}

interface FusionOutlineMaterial extends FusionMaterial {
  groupSources?: Material
  adaptationToneProfile?: AdaptationToneProfile | null
  globalInstruction?: string
}

export interface FusionEpisodeContext extends FusionOutlineMaterial {
  episodeNumber: number
  episodeSources?: Material
  groupAllocation?: object
  neighborEpisodes?: Material
  currentDraft?: object | null
}

export interface FusionOutlineBatchContext extends FusionOutlineMaterial {
  /** The answer is to have exactly these, by their `episodeNumber`. */
  episodes: readonly { episodeNumber: number }[]
  groupAllocations?: Material
  previousEpisodes?: Material
  /** Outlines between and behind those asked for, which stay. */
  finishedEpisodes?: Material
  futureSources?: Material
}

export interface FusionScriptContext extends FusionMaterial {
  episodeNumber: number
  adaptationCharacterLedger?: Material
  adaptationToneProfile?: object | null
  episodeOutline?: object | null
  groupAllocation?: object
  episodeSources?: Material
  neighborEpisodes?: Material
  rewriteInstruction?: string
  /** Only for a rewrite. */
  previousCandidate?: object | null
}

interface FusionReverseContext extends FusionSettings {
  stage: FusionReverseStageId
  episodes: readonly { episodeNumber: number; title: string; conflict: string; summary: string }[]
  confirmedStages?: readonly { id: string; payload: UnknownRecord }[]
}

export interface FusionTasks {
  /** Without a summary when the model said nothing. */
  'short-drama-fusion-episode': Task<FusionEpisodeContext, { episode: FusionEpisodeOutline; continuityLedger: string }>
  /** The model may leave episodes out. */
  'short-drama-fusion-outline-batch': Task<
    FusionOutlineBatchContext,
    { episodes: FusionEpisodeOutline[]; continuityLedger: string }
  >
  'short-drama-fusion-script': Task<FusionScriptContext, { script: FusionEpisodeScript }>
  'short-drama-fusion-reverse': Task<FusionReverseContext, { stage: string; payload: UnknownRecord }>
}

// What the scripts that are already in a project have established, as of one episode.

export interface FusionEpisodeProgress {
  episodeNumber: number
  title: string
  summary: string
  sourceEvidenceRefs: string[]
  characterIds: string[]
  endingHook: string
  screenplayTail: string
}

export interface FusionSeenSpan {
  /** 0 when never. */
  firstSeenEpisode: number
  lastSeenEpisode: number
}

export interface FusionActiveCharacter extends FusionSeenSpan {
  id: string
  name: string
  identity: string
  dramaticFunction: string
  currentGoal: string
  relationshipIds: string[]
}

interface FusionRelationshipProgress extends FusionSeenSpan {
  id: string
  fromCharacterId: string
  toCharacterId: string
  type: string
  description: string
  status: string
}

export interface FusionContinuitySnapshot {
  schemaVersion: 1
  throughEpisode: number
  adaptationRunId?: string
  sourceContentHash?: string
  generatedAt: string
  /** Whose scripts are in the project, ascending, as the next. */
  authoritativeEpisodeNumbers: number[]
  episodeProgress: FusionEpisodeProgress[]
  activeCharacters: FusionActiveCharacter[]
  relationshipProgress: FusionRelationshipProgress[]
  /** The oldest first, as the next. */
  openThreads: string[]
  resolvedBeats: string[]
  continuityLedger: string
  inputFingerprint: string
}

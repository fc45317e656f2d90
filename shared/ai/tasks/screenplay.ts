import type { UnknownRecord } from '@shared/values'
import type { ProjectContext } from './common'

export type ScreenplaySpecialty = 'script-doctor' | 'dialogue-diagnostic'

export const DIALOGUE_DIMENSIONS = [
  'voice-print',
  'subtext',
  'conflict-drive',
  'genre-voice',
  'information-efficiency',
  'rhythm',
  'memorable-line',
] as const

/** Stands for the explanation of a revision that came without one. */
export const PLAIN_REPAIR_REPORT = '已按用户选择生成 screenplay 独立修订版本。'

/** Lines that a script has found worth a look. Whether they are faults is for the model to say. */
export interface DialogueEvidence {
  repeatCandidates: readonly object[]
  lengthCandidates: readonly object[]
}

/** The screenplay skills say what the modes and rhythms mean. */
export interface ScreenplayProfile {
  id: 'screenplay-v2'
  version: string
  mode: 'M1' | 'M2'
  rhythm: 'R1' | 'R2' | 'R3' | 'R4' | 'R5' | 'R6'
  episodic: boolean
}

export interface ScreenplayCreation {
  profile: ScreenplayProfile
  projectBrief: UnknownRecord
  outline: UnknownRecord
  draftText: string
  reportMarkdown: string
}

interface QuotingFinding {
  /** As the script has it, where it stands there. */
  sourceText: string
  /** The script does not have the quotation. */
  isUnplaced?: true
}

export interface ScriptDoctorFinding extends QuotingFinding {
  priority: 'must-fix' | 'recommended' | 'debatable'
  title: string
  explanation: string
  suggestion: string
  reviewerRoleIds: string[]
  disagreementLevel: 'high' | 'medium' | 'low'
}

export interface ScriptDoctorReport {
  specialty: 'script-doctor'
  reviewers: { roleId: string; position: string; evidenceRefs: string[] }[]
  findings: ScriptDoctorFinding[]
  synthesisMarkdown: string
}

export interface DialogueFinding extends QuotingFinding {
  title: string
  replacementText: string
  reason: string
  characterId?: string
  sceneId?: string
}

export interface DialogueDiagnosis {
  specialty: 'dialogue-diagnostic'
  dimensions: { id: (typeof DIALOGUE_DIMENSIONS)[number]; status: 'pass' | 'issue' | 'uncertain'; note: string }[]
  findings: DialogueFinding[]
  reportMarkdown: string
  /** The reply had no list of its findings, so an empty one says nothing. */
  isUnlisted?: true
}

/** A reply in JSON decides its specialty itself, so test it. */
export type ScreenplayReview = ScriptDoctorReport | DialogueDiagnosis

export interface ScreenplayRevision {
  revisedText: string
  reportMarkdown: string
  diffMarkdown: string
}

export interface ScreenplayContext extends Omit<ProjectContext, 'projectKind'> {
  projectKind?: ProjectContext['projectKind'] | 'screenplay'
  /** Of the artifact that keeps the result. */
  title?: string
  sourceText?: string
  sourceArtifactId?: string
  sourceHash?: string
  specialty?: ScreenplaySpecialty
  profile?: Partial<ScreenplayProfile>
  projectBrief?: UnknownRecord
  outline?: UnknownRecord
  dialogueLocalEvidence?: DialogueEvidence
  characters?: readonly object[]
  relationships?: readonly object[]
  worldviewEntries?: readonly object[]
  organizations?: readonly object[]
  plotThreads?: readonly object[]
  outlineItems?: readonly object[]
  workflowDocuments?: readonly object[]
  projectConstraints?: readonly object[]
  selectedFindings?: readonly (ScriptDoctorFinding | DialogueFinding)[]
  selectedFindingIds?: readonly string[]
}

export interface ScreenplayTasks {
  'screenplay-create': { context: ScreenplayContext; result: ScreenplayCreation }
  'screenplay-review': { context: ScreenplayContext; result: ScreenplayReview }
  'screenplay-repair': { context: ScreenplayContext; result: ScreenplayRevision }
}

import type {
  AdaptationCharacter,
  AdaptationLeadSelection,
  AdaptationPlotCard,
  AdaptationRun,
  AdaptationStage,
} from '@shared/adaptation/run-types'
import type { ReferenceWork } from '@shared/knowledge/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import type { ProjectRecord } from '@shared/projects/types'
import type { Ref } from 'vue'
import type { TakenPart } from './project-changes'

export type AdaptationMessages = Record<'success' | 'info' | 'warning' | 'error', (text: string) => unknown>

export interface EarlierRun {
  id: string
  leadName: string
  cardCount: number
  updatedAt: string
}

/**
 * The adaptation of one reference work: its open run, and the steps that an author takes with it.
 * Steps report their failures in `error` or as messages; `load` alone rejects.
 */
export interface AdaptationDriver {
  /** The open run. Nothing while the work has none. Replaced at every change. */
  run: Readonly<Ref<AdaptationRun | undefined>>
  referenceWork: Readonly<Ref<ReferenceWork | undefined>>
  /** The retained plot cards. */
  selectedCards: Readonly<Ref<readonly AdaptationPlotCard[]>>
  /** Empty unless the page itself runs the steps. */
  sourceText: Readonly<Ref<string>>
  /** The job that works for the run, or has worked for it last. */
  backgroundJob: Readonly<Ref<LongTextJobSummary | undefined>>
  /** A step is running, here or in the background. */
  loading: Readonly<Ref<boolean>>
  cloudUploading: Readonly<Ref<boolean>>
  /** How far that step is. */
  progress: Readonly<Ref<string>>
  /** The last failure of an operation. The run's own `error` is its standing notice. */
  error: Ref<string>
  /** The work's text is no longer the one that the run was made from. */
  sourceStale: Readonly<Ref<boolean>>
  /** The plot card in the drawer, empty when that is closed. */
  openCardId: Ref<string>

  /** Opens the latest run of the work. */
  load(): Promise<void>
  openBackgroundTask(): void
  /** An edit of the author: answers the run with the records that it replaces. It is saved at once. */
  updateRun(edit: (run: AdaptationRun) => AdaptationRun): void
  saveKnowledgeDocuments(): void
  /** What does not fit together in the run. */
  validateRun(): string[]

  start(leadName: string): Promise<void>
  /** The old run stays stored. */
  startNewRun(leadName: string): Promise<void>
  /** The last changed first, without the open one. */
  readEarlierRuns(): Promise<EarlierRun[]>
  /** From now on it is the latest. */
  openEarlierRun(runId: string): Promise<void>
  confirmLead(selection: AdaptationLeadSelection): Promise<void>
  generateToneProfile(): Promise<void>
  confirmTone(): Promise<void>
  regenerateStage(stageId: string): Promise<void>
  /** Plot cards are generated next. */
  confirmStages(stages: readonly AdaptationStage[]): Promise<void>

  generatePlotCards(options?: { onlyGaps?: boolean }): Promise<void>
  fillPlotCardGaps(): Promise<void>
  regenerateCard(cardId: string): Promise<void>
  confirmCards(cards: readonly AdaptationPlotCard[]): Promise<void>
  generateCharacters(): Promise<void>
  confirmCharacters(characters: readonly AdaptationCharacter[], options?: { silent?: boolean }): Promise<void>

  /** The project that has been made from the run already. */
  findFusionProject(): Promise<ProjectRecord | undefined>
  /** Changes its board to what the run tells now, as its author would. */
  takeToProject(projectId: string, part?: TakenPart): Promise<void>
  /** The project that waited for the run, and in which the author has done something meanwhile. */
  findTouchedProject(): Promise<ProjectRecord | undefined>
  /** Opens a project with what was retained: a new one, unless it `joins` what the author has done. */
  enterFusion(options?: { joins?: boolean }): Promise<void>
  exportAssetPackage(): void
  uploadToCloud(): Promise<void>
}

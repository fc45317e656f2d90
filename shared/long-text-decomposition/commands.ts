// What pages may ask of the long-text service, and what each operation answers.
import type { AiSettingsInput } from '../ai/types'
import type { AssetExtractionType } from '../extraction/types'
import type { KnowledgeDocument } from '../knowledge/types'
import type {
  LongTextAccess,
  LongTextAttemptDiagnostic,
  LongTextAttemptRecord,
  LongTextConfiguration,
  LongTextEventRecord,
  LongTextJobSummary,
  LongTextLegacySource,
  LongTextPage,
  LongTextPaging,
  LongTextResultRecord,
  LongTextResultRef,
  LongTextSourceIndex,
  LongTextUnitRecord,
} from './records'
import type { LongTextSourceChapter } from './source-chapter'
import type { TargetedAssetInput, TargetedAssetLocation } from './targeted-asset'
import type { LongTextGoal } from './vocabulary'

export interface LongTextStartInput {
  projectId: string
  title?: string
  goals: readonly LongTextGoal[]
  /** The source, unless that is a reference work. */
  chapters?: readonly LongTextSourceChapter[]
  referenceWorkId?: string
  configuration?: LongTextConfiguration
  requestedModelLabel?: string
}

export interface LongTextPublicationResult extends LongTextAccess {
  publicationId: string
  resultId: string
  referenceWorkId: string
  committedAt: string
  documents: KnowledgeDocument[]
  missingDocumentIds: string[]
  replayed: boolean
}

/** A job over a project's chapters goes on only when they are unchanged, or when its author accepts that they are not. */
type Continuation = LongTextAccess & {
  chapters?: readonly LongTextSourceChapter[]
  retryUnknown?: boolean
  /** The job reads the text that it began with to its end. */
  keepsSource?: boolean
}

interface Operation<Fields, Result> {
  fields: Fields
  result: Result
}

interface Operations {
  start: Operation<
    { input: LongTextStartInput; settings?: AiSettingsInput; requestedModelLabel?: string },
    LongTextJobSummary
  >
  'locate-assets': Operation<
    { projectId: string; chapters: readonly LongTextSourceChapter[]; request: TargetedAssetInput },
    TargetedAssetLocation
  >
  list: Operation<{ projectId: string } & LongTextPaging, LongTextPage<LongTextJobSummary>>
  resume: Operation<Continuation, LongTextJobSummary>
  /** `skips`: chapters that the unit could not read are tried one by one, and a single one is left out. */
  retry: Operation<Continuation & { unitId: string; skips?: boolean }, LongTextJobSummary>
  'publish-reference': Operation<
    LongTextAccess & { resultId: string; referenceWorkId: string },
    LongTextPublicationResult
  >
  'acknowledge-assets': Operation<
    LongTextAccess & { assetType: AssetExtractionType; resultId: string },
    LongTextJobSummary
  >
  pause: Operation<LongTextAccess, LongTextJobSummary>
  cancel: Operation<LongTextAccess, LongTextJobSummary>
  get: Operation<LongTextAccess, LongTextJobSummary>
  source: Operation<LongTextAccess, LongTextSourceIndex & { legacySource?: LongTextLegacySource }>
  units: Operation<LongTextAccess & LongTextPaging, LongTextPage<LongTextUnitRecord>>
  results: Operation<LongTextAccess & LongTextPaging & { resultId?: string }, LongTextPage<LongTextResultRef>>
  attempts: Operation<LongTextAccess & LongTextPaging & { unitId?: string }, LongTextPage<LongTextAttemptRecord>>
  diagnostic: Operation<LongTextAccess & { attemptId: string }, LongTextAttemptDiagnostic | null>
  events: Operation<LongTextAccess & { afterSequence?: number; limit?: number }, LongTextPage<LongTextEventRecord>>
}

type LongTextOperation = keyof Operations

export type LongTextCommand<Name extends LongTextOperation = LongTextOperation> = {
  [Key in Name]: { operation: Key } & Operations[Key]['fields']
}[Name]

/** `results` with a `resultId` answers that one result with its data. */
export type LongTextAnswer<Command extends { operation: LongTextOperation }> = Command extends {
  operation: 'results'
  resultId: string
}
  ? LongTextResultRecord
  : Operations[Command['operation']]['result']

export type AnyLongTextAnswer = Operations[LongTextOperation]['result'] | LongTextResultRecord

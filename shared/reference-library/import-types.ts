import type { AiSettingsInput } from '@shared/ai/types'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { ImportedEpisodeOutline } from './episode-outline'

export interface PickedReferenceFile {
  filePath: string
  fileName: string
  /** 0 when it could not be read. */
  size: number
}

export interface ReferenceImportRequest {
  preferredTitle?: string
  preferredSource?: string
  /** The project whose search by meaning takes the text in, with these settings. */
  projectId?: string
  settings?: AiSettingsInput
}

export interface ReferenceBatchImportRequest extends ReferenceImportRequest {
  /** Without any, the author is asked. */
  filePaths?: string[]
  concurrency?: number
}

/** An import alone writes no document and no prompt: those come with a deconstruction. */
export interface ReferenceImportResult {
  referenceWork: ReferenceWork
  suggestedWritingStylePrompt: string
  knowledgeDocuments: KnowledgeDocument[]
  /** What the file should hold and does not, or not in one piece. The text lacks it. An older host does not say. */
  failedDocuments?: string[]
}

export type EpisodeOutlineImportRequest = Pick<ReferenceImportRequest, 'preferredTitle' | 'preferredSource'>

export interface EpisodeOutlineImportResult {
  referenceWork: ReferenceWork
  episodes: ImportedEpisodeOutline[]
  fileName: string
  characterCount: number
  importedAt: string
}

export interface ReferenceBookResult {
  bookId: string
  success: boolean
  result?: ReferenceImportResult
  error?: string
  fileName: string
}

export type ReferenceBookStatus = 'queued' | 'running' | 'success' | 'error' | 'canceled'

export const REFERENCE_IMPORT_PHASES = ['extracting', 'saving', 'done'] as const
export type ReferenceImportPhase = (typeof REFERENCE_IMPORT_PHASES)[number]

export interface ReferenceImportProgress {
  phase: ReferenceImportPhase
  message: string
  current: number
  total: number
  /** 0 to 100. */
  percent: number
  /** The file's name, later the title. */
  sourceTitle?: string
  /** This and what follows: only in a batch. */
  bookId?: string
  /** From 1. */
  bookIndex?: number
  bookTotal?: number
  status?: ReferenceBookStatus
  chunkTotal?: number
  /** Of a book that is stored, so that it can be filed before the others are. */
  result?: ReferenceImportResult
}

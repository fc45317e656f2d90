import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'

/** "copy" adds everything as new; "overwrite" replaces the records that it recognises and adds the others. */
export type ImportMode = 'copy' | 'overwrite'

export interface TextImportRequest {
  projectKind?: ProjectKind
  projectTitle?: string
}

export interface ImportedProject {
  title: string
  genre: string
  projectKind: ProjectKind
  novelLength: 'short' | 'long'
}

/** Its `content` is plain text, and its id means nothing outside its payload. */
export type ImportedChapter = Omit<ChapterRecord, 'humanizedContent' | 'assetAssociationOverrides'> & {
  /** The file had no heading, so this replaces no chapter. */
  isHeadless?: true
}
export type ImportedVolume = Omit<OutlineVolume, 'workflowDocuments'> & { sortOrder: number }

export interface ChapterTextImportPayload {
  project: ImportedProject
  /** Those that the chapters name by `volumeId`. */
  outlineVolumes: ImportedVolume[]
  chapters: ImportedChapter[]
  chapterVersions: ChapterVersionRecord[]
}

export interface OutlineTextImportPayload {
  project: ImportedProject
  /** What holds in all volumes: the synopsis, the people, the world. Empty where there is one volume. */
  preface: string
  outlineVolumes: ImportedVolume[]
  outlineItems: OutlineItem[]
}

export interface ImportPayloads {
  chapters: ChapterTextImportPayload
  outline: OutlineTextImportPayload
  // The others are whole records, as a JSON file holds them.
  chapterRecords: unknown
  outlineRecords: unknown
  characters: unknown
  relations: unknown
  scenes: unknown
  props: unknown
  inspiration: unknown
}

export type ImportModule = keyof ImportPayloads

export interface ImportPreview<Payload = unknown> {
  filePath: string
  fileName: string
  fileSize: number
  unitLabel: string
  unitCount: number
  totalCharacters: number
  previewTitles: string[]
  /** The documents of an EPUB that could not be read; their text is missing from the payload. */
  failedDocuments: string[]
  /** The remarks in the margin, which stay in the file. */
  commentCount: number
  /** What the author has hidden in a DOCX stays there, too. */
  hasHiddenText: boolean
  /** So does what was deleted while changes were tracked, also when nobody has accepted that yet. */
  hasDeletedText: boolean
  /** The volumes of a manuscript's chapters. */
  volumeTitles: string[]
  /** Some of the lines that were taken for headings, where these are numbers without 第. */
  bareHeadings: string[]
  isHeadless?: boolean
  payload: Payload
}

export type BookExportVersion = 'original' | 'humanized'

export interface TextExportRequest {
  /** Exports the book of this stored project, whatever else the request holds. */
  projectId?: string
  version?: BookExportVersion
  /** Also de-AI texts from before the chapter was changed, in whose place its own text goes out otherwise. */
  withOlderHumanized?: boolean
  /** Written unchanged. */
  rawText?: string
  textFormat?: 'markdown' | 'text'
  /** Of the save dialog. */
  title?: string
  defaultPath?: string
  /** A whole workspace, as older callers send it. */
  data?: unknown
}

export interface ChapterExportRequest {
  title: string
  /** Plain text. */
  content: string
  /** The stored body, for files that have its formats. */
  body?: string
  /** Whether paragraphs are indented. */
  isProse?: boolean
  defaultFileName?: string
  unitLabel?: string
}

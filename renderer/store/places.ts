import { isOneOf } from '@shared/values'

export type AppView =
  | 'projects'
  | 'wizard'
  | 'workbench'
  | 'skills'
  | 'chapter-studio'
  | 'fusion-setup'
  | 'fusion-studio'
  | 'deconstruction-library'
  | 'deconstruction-adaptation'
  | 'cover-workbench'
  | 'fanqie-trends'
  | 'ip-monitor'
  | 'video-analysis'
  | 'bgm-guide'

export const workbenchPanels = [
  'workflow',
  'overview',
  'project-knowledge',
  'market',
  'world',
  'characters',
  'relations',
  'scenes',
  'props',
  'inspiration',
  'outline',
  'threads',
  'settings',
  'global-assistant',
] as const

export type WorkbenchPanel = (typeof workbenchPanels)[number]
export type ActivePanel = WorkbenchPanel | 'chapters'

export function isWorkbenchPanel(value: unknown): value is WorkbenchPanel {
  return isOneOf(value, workbenchPanels)
}

/** Which document of the open chapter is shown. */
export type ChapterDocumentSelection =
  { type: 'main'; chapterId: string } | { type: 'parallel'; chapterId: string; documentId: string }

/** Text that waits for the editor to insert it. */
export interface ChapterInsertionRequest {
  id: string
  chapterId: string
  content: string
  mode: 'cursor' | 'append' | 'replace-selection'
}

/** The editor's selection, as it is offered to the assistant. */
export interface ChapterTextSelection {
  chapterId: string
  text: string
  prefixText?: string
  suffixText?: string
}

/** Asks the editor to show where a text stands in a chapter. */
export interface SoughtText {
  chapterId: string
  text: string
}

/** Asks a workbench panel to scroll to one record and highlight it. */
export interface AssistantFocusTarget {
  panel: WorkbenchPanel
  entityId: string
}

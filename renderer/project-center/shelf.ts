import { resolveNovelLengthLabel, resolveProjectKindLabel } from '@shared/projects/options'
import type { ProjectRecord } from '@shared/projects/types'
import type { Component } from 'vue'

export type ProjectAction = 'open' | 'edit' | 'delete'

/** An entry of the home page's head. */
export interface HomeTool {
  icon: Component
  label: string
  /** What is new there; shown as a dot. */
  news?: string
  open(): void
}

/** Newest first; works without a readable time keep their order at the end. */
export function byLastEdit(projects: readonly ProjectRecord[]): ProjectRecord[] {
  const editedAt = ({ lastEdited }: ProjectRecord) => Date.parse(lastEdited) || 0
  return projects.toSorted((a, b) => editedAt(b) - editedAt(a))
}

export function formLabelOf({ projectKind, novelLength }: ProjectRecord): string {
  return projectKind === 'short-drama' ? resolveProjectKindLabel(projectKind) : resolveNovelLengthLabel(novelLength)
}

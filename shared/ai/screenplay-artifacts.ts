import type { UnknownRecord } from '@shared/values'

export const SCREENPLAY_KINDS = ['brief', 'outline', 'draft', 'review', 'repair'] as const

export interface NewScreenplayArtifact {
  projectId: string
  kind: (typeof SCREENPLAY_KINDS)[number]
  title: string
  sourceArtifactId?: string
  sourceHash: string
  skillId: string
  skillVersion: string
  payload: UnknownRecord
  markdown: string
}

/** A payload or a text that is left out stays as the artifact has it. */
export interface ScreenplayArtifactVersion {
  artifactId: string
  projectId: string
  sourceHash: string
  payload?: UnknownRecord
  markdown?: string
}

export interface ScreenplayArtifact extends NewScreenplayArtifact {
  id: string
  createdAt: string
  updatedAt: string
}

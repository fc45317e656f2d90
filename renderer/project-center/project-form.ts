import { DEFAULT_PROJECT_COVER } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'

export type ProjectForm = Pick<ProjectRecord, 'title' | 'genre' | 'novelLength' | 'cover' | 'targetPlatform'>

export function projectFormOf({ title, genre, novelLength, cover, targetPlatform }: ProjectRecord): ProjectForm {
  return { title, genre, novelLength, cover, targetPlatform }
}

export function hasOwnCover({ cover }: ProjectForm): boolean {
  return cover !== '' && cover !== DEFAULT_PROJECT_COVER
}

/** The store keeps the old cover for an empty one, so a cleared cover is the default cover. */
export function clearCover(form: ProjectForm): void {
  form.cover = DEFAULT_PROJECT_COVER
}

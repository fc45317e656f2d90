import type { AppStore } from '@renderer/store'
import { isReferenceWorkAllowedAsPrimaryStyle, resolveReferenceSourceForm } from '@shared/knowledge/primary-style'
import type { ReferenceWork } from '@shared/knowledge/types'
import { trimmedText } from '@shared/values'
import { formatWorkKind } from './labels'

export interface MainStyleChoice {
  work: ReferenceWork
  /** Of the work; empty when it is not known. */
  kind: string
  /** Why the work may not be the main style; empty when it may. */
  obstacle: string
}

/** The works of the library as the pickers of a main style offer them. */
export function mainStyleChoices(
  { referenceWorks: library, knowledgeDocuments }: Pick<AppStore, 'referenceWorks' | 'knowledgeDocuments'>,
  isShortDramaProject: boolean,
): MainStyleChoice[] {
  return library.map((work) => {
    const workKind = trimmedText(work.metadata.workKind)
    const isAllowed = isReferenceWorkAllowedAsPrimaryStyle(work, { isShortDramaProject, knowledgeDocuments, library })
    const fitsProject = (resolveReferenceSourceForm(work) === 'screenplay') === isShortDramaProject
    return {
      work,
      kind: workKind && formatWorkKind(workKind),
      obstacle: isAllowed ? '' : fitsProject ? '缺风格指纹' : '形态不同',
    }
  })
}

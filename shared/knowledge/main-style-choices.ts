import { trimmedText, uniqueTrimmedList } from '@shared/values'
import { documentsByWork } from './document-owners'
import { formatWorkKind } from './labels'
import { isReferenceWorkAllowedAsPrimaryStyle, resolveReferenceSourceForm } from './primary-style'
import { isFingerprintDocument, isFromVideo } from './reference-documents'
import type { KnowledgeDocument, KnowledgeLibrary, ReferenceWork } from './types'

const NO_FINGERPRINT = '缺风格指纹'
const NO_PLOT = '缺情节'
export const OTHER_FORM = '形态不同'
const PLOT_ONLY = '视频只借情节'

interface MainStyleChoice {
  work: ReferenceWork
  /** Of the work; empty when it is not known. */
  kind: string
  /** Why the work may not be the main style; empty when it may. */
  obstacle: string
  /** What the work lacks to lend its plot; empty when it has one. */
  plotGap: string
}

/** A fingerprint tells how a book is written, and nothing of what happens in it. */
function lendsPlot({ analysis }: ReferenceWork, documents: readonly KnowledgeDocument[] = []): boolean {
  const { plotOutline = '', pacingControl = '', emotionExpression = '' } = analysis ?? {}
  return (
    [plotOutline, pacingControl, emotionExpression].some((text) => text.trim()) ||
    documents.some((document) => !isFingerprintDocument(document))
  )
}

/** The works of the library as the pickers of a main style offer them: those that may be it come first. */
export function mainStyleChoices(
  { referenceWorks, knowledgeDocuments }: KnowledgeLibrary,
  isShortDramaProject: boolean,
): MainStyleChoice[] {
  const byWork = documentsByWork(referenceWorks, knowledgeDocuments)
  const choices = referenceWorks.map((work) => {
    const workKind = trimmedText(work.metadata.workKind)
    const isAllowed = isReferenceWorkAllowedAsPrimaryStyle(work, {
      isShortDramaProject,
      knowledgeDocuments: byWork.get(work.id),
    })
    const fitsProject = (resolveReferenceSourceForm(work) === 'screenplay') === isShortDramaProject
    return {
      work,
      kind: workKind && formatWorkKind(workKind),
      obstacle: isFromVideo(work, byWork.get(work.id))
        ? PLOT_ONLY
        : isAllowed
          ? ''
          : fitsProject
            ? NO_FINGERPRINT
            : OTHER_FORM,
      plotGap: lendsPlot(work, byWork.get(work.id)) ? '' : NO_PLOT,
    }
  })
  return choices.sort((a, b) => Number(!!a.obstacle) - Number(!!b.obstacle))
}

/** What an author reads who wants the work as main style all the same. `ofOtherForm` is the page's own sentence. */
export function mainStyleRefusal(
  obstacle: string,
  ofOtherForm = '跨形态资产不能设为主文风，只能作为桥段池参考。',
): string {
  if (obstacle === PLOT_ONLY) return '视频没有可学的文风，只能放进桥段池。'
  return obstacle === NO_FINGERPRINT ? '这部作品还没有风格指纹，请先在拆书知识库里提取。' : ofOtherForm
}

/** Stands in the place of the main style, whose works come first, where an author borrows plots alone. */
const NO_MAIN_STYLE = 'no-main-style'

/** The works of a project as it lists them: its main style, then the beat pool. */
export const selectWorks = (mainStyleId: string, pool: readonly string[]): string[] =>
  mainStyleId || pool.length > 0 ? uniqueTrimmedList([mainStyleId || NO_MAIN_STYLE, ...pool]) : []

/** Empty when there is none. */
export const mainStyleIdOf = ([first = '']: readonly string[]): string => (first === NO_MAIN_STYLE ? '' : first)

/** A project may still name a work that has left the library. */
export const goneWorkChoice = (value: string | number) => ({ value, label: '已删除的作品' })

/**
 * The works of a project when some are gone. The first place is that of the main style: while others follow it stays
 * taken, or the next, of which only the plot is borrowed, would lend its style.
 */
export function withoutSelectedWorks(selected: readonly string[], isGone: (id: string) => boolean): string[] {
  const [main, ...pool] = selected
  const left = pool.filter((id) => !isGone(id))
  return main !== undefined && (left.length > 0 || !isGone(main)) ? [main, ...left] : []
}

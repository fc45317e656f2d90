import { isOneOf, trimmedText } from '@shared/values'
import { isStyleFingerprintKnowledgeDocument } from './reference-documents'
import { IMPORT_OVERVIEW } from './reference-works'
import type { KnowledgeDocument, ReferenceStyleAnalysis, ReferenceWork } from './types'

const PLOT_MODES = ['chapter-and-ten-blocks', 'three-chapter-one-sentence']
const SCREENPLAY_STYLE_KINDS = ['reference-style-profile', 'reference-contract']
const PROSE_STYLE_KINDS = [...SCREENPLAY_STYLE_KINDS, 'reference-summary']

interface PrimaryStyleOptions {
  isShortDramaProject: boolean
  /** Those of the work. */
  knowledgeDocuments?: readonly KnowledgeDocument[]
}

/** "screenplay" for a script; may be empty. */
export function resolveReferenceSourceForm(work: ReferenceWork): string {
  return trimmedText(work.metadata.sourceForm)
}

export function isPlotDeconstructionDocument({ metadata }: KnowledgeDocument): boolean {
  return (
    metadata.plotOnly === true ||
    trimmedText(metadata.deconstructionPass) === 'plot-deconstruct' ||
    isOneOf(trimmedText(metadata.plotDeconstructionMode), PLOT_MODES)
  )
}

/** What came out of a whole deconstruction, rather than out of one chunk or of the plot alone. */
export function isFinalContract(document: KnowledgeDocument): boolean {
  return trimmedText(document.metadata.deconstructionPass) !== 'chunk-pass' && !isPlotDeconstructionDocument(document)
}

/** The analysis that an import makes counts words and chapters, and stays when only the plot is taken apart. */
function describesStyle(analysis: ReferenceStyleAnalysis | undefined): boolean {
  if (!analysis) return false
  const { overview, sentenceStyle, narrativePerspective, reusableStylePrompt, styleRules } = analysis
  const words = [overview.replace(IMPORT_OVERVIEW, ''), sentenceStyle, narrativePerspective, reusableStylePrompt]
  return [...words, ...styleRules].some((text) => text.trim())
}

/** A main style has the project's form, prose or screenplay, and its style has been analysed. */
export function isReferenceWorkAllowedAsPrimaryStyle(
  work: ReferenceWork,
  { isShortDramaProject, knowledgeDocuments = [] }: PrimaryStyleOptions,
): boolean {
  const isScreenplay = resolveReferenceSourceForm(work) === 'screenplay'
  if (isScreenplay !== isShortDramaProject) return false
  if (work.metadata.hasFingerprint === true) return true

  if (knowledgeDocuments.some(isStyleFingerprintKnowledgeDocument)) return true
  if (work.metadata.importedOnly === true) return false
  if (!isScreenplay && describesStyle(work.analysis)) return true
  const kinds = isScreenplay ? SCREENPLAY_STYLE_KINDS : PROSE_STYLE_KINDS
  return knowledgeDocuments.some((each) => kinds.includes(each.sourceType) && isFinalContract(each))
}

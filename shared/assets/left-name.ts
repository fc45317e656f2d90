import type { EvidenceSnippet } from '@shared/scenes/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { normalizeAssetCandidateName as canonical } from './candidate-name'

interface FoundAsset {
  id: string
  name: string
  evidence: readonly EvidenceSnippet[]
}

type BookTexts = Pick<ProjectWorkspace, 'chapters' | 'outlineItems'> &
  Partial<Pick<ProjectWorkspace, 'fusionWorkspace' | 'chapterParallelDocuments'>>

/** An asset that the author has made has no quotes: the outline and the chapters in memory speak for the book. */
function textsOf(
  evidence: readonly EvidenceSnippet[],
  { chapters, outlineItems, fusionWorkspace, chapterParallelDocuments = [] }: BookTexts,
): string[] {
  return [
    ...evidence.map(({ snippet }) => snippet),
    ...outlineItems.flatMap(({ conflict, summary }) => [conflict, summary]),
    ...chapters.map(({ content }) => content),
    ...chapterParallelDocuments.map(({ content }) => content),
    // Outlines and scripts are still to be written from what an adaptation calls him.
    ...(fusionWorkspace?.adaptationCharacterLedger.map(({ name }) => name) ?? []),
  ]
}

/**
 * The name by which the book goes on calling an asset that the author renames; '' when no text has it. Without it the
 * episodes would lose the asset's pictures and voice, and the next extraction would find somebody new. A name that
 * another asset bears would lead astray.
 */
export function nameLeftInText(
  { id, name, evidence }: FoundAsset,
  newName: string,
  assets: readonly { id: string; name: string }[],
  book: BookTexts,
): string {
  const former = canonical(name)
  const current = canonical(newName)
  // “林晚秋” is no sign that somebody is still called “林晚”.
  const isCalled = (text: string) => (current.includes(former) ? text.replaceAll(current, ' ') : text).includes(former)
  const isLeft =
    former.length > 1 &&
    current !== former &&
    newName.trim() !== '' &&
    !assets.some((other) => other.id !== id && canonical(other.name) === former) &&
    textsOf(evidence, book).some((text) => isCalled(canonical(text)))
  return isLeft ? name.trim() : ''
}

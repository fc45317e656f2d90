// Tells which chapters of two copies of a book are the same, though they have been renamed or renumbered since.
import type { EntityIdMap } from '@shared/copies/remap'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { ProjectWorkspace } from '@shared/workspace/types'

type Traced = Pick<ProjectWorkspace, 'chapters' | 'chapterVersions' | 'aiRuns'>

/** What both copies have kept of a chapter, each with the chapter's id. What several chapters share tells nothing. */
function tracesOf({ chapters, chapterVersions, aiRuns }: Traced): Map<string, string | undefined> {
  const traces = new Map<string, string | undefined>()
  const add = (trace: string, chapterId: string) =>
    traces.set(trace, traces.has(trace) && traces.get(trace) !== chapterId ? undefined : chapterId)
  for (const { chapterId, createdAt, content } of chapterVersions) add(`${createdAt} ${content}`, chapterId)
  for (const { chapterId, startedAt, finishedAt, task } of aiRuns) {
    if (chapterId && finishedAt) add(`${startedAt} ${finishedAt} ${task}`, chapterId)
  }
  for (const { id, content } of chapters) if (getChapterCharacterCount(content) > 0) add(content, id)
  return traces
}

/** Imported id → held id. A chapter that one side has under the id of the other needs no such proof. */
export function matchChaptersByTraces(held: Traced, imported: Traced): EntityIdMap {
  const idsOf = ({ chapters }: Traced) => new Set(chapters.map(({ id }) => id))
  const [heldIds, importedIds] = [idsOf(held), idsOf(imported)]
  const heldTraces = tracesOf(held)
  const matches = new Map<string, string>()
  const taken = new Set<string>()
  for (const [trace, id] of tracesOf(imported)) {
    const owner = heldTraces.get(trace)
    if (!id || !owner || matches.has(id) || taken.has(owner)) continue
    if (heldIds.has(id) || importedIds.has(owner) || !importedIds.has(id) || !heldIds.has(owner)) continue
    matches.set(id, owner)
    taken.add(owner)
  }
  return matches
}

// Until it is published, what was added or deleted on this machine keeps its place among the team's episodes, whatever
// those are numbered by now.
import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredChapterBody } from '@main/workspace/chapters'
import { readStoredPlan } from '@main/workspace/plan-links'
import { updateRow } from '@main/workspace/rows/statements'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { carryHeading } from '@shared/chapters/heading'
import { linkChapters } from '@shared/chapters/outline-summary'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import { followNumber, withPresentRanges } from '@shared/outline/moved-numbers'
import { unitNumberOf, unitNumbers } from '@shared/outline/next-number'
import { normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asRecord, trimmedText } from '@shared/values'
import { readTitlesOfTeam } from '../state/agreed'
import { forgetPublication, readPublishedWorkspaceCloudChapterIds } from '../state/binding'
import { readOpenCloudWorkspaceConflicts } from '../state/conflicts'
import { readSyncRow } from '../state/dirty'

interface Titled {
  id: string
  title: string
}

export type Numbering = ReturnType<typeof readNumbering>

/** The episodes here, those of them that the team does not know, and the team's own list. */
export function readNumbering(db: SqliteDatabase, projectId: string) {
  const plan = readStoredPlan(db, projectId)
  const chapters = chaptersOfBook(plan.chapters)
  const published = readPublishedWorkspaceCloudChapterIds(db, projectId)
  const added = new Set(chapters.flatMap(({ id }) => (published.has(id) ? [] : id)))
  // While the author decides between two versions, nothing else tells how the team calls the chapter by now.
  const disputed = new Map(
    readOpenCloudWorkspaceConflicts(db, projectId).map(({ entityId, remotePayload }) => [
      entityId,
      trimmedText(asRecord(remotePayload).title),
    ]),
  )
  const ofTeam = readTitlesOfTeam(db, projectId)
    .filter(({ id }) => !added.has(id))
    .map(({ id, title }) => ({ id, title: disputed.get(id) || title }))
  return { ...plan, chapters, added, ofTeam }
}

/** Whether the numbers run from 1 to the last, each once. */
function areCounted(episodes: readonly Titled[]): boolean {
  const numbers = new Set(unitNumbers(episodes))
  return episodes.every((_, at) => numbers.has(at + 1))
}

/** All of them by their numbers, with what was added here behind the episode that it follows in the list. */
function numberAnew({ chapters, added, ofTeam }: Numbering): Titled[] {
  const order = ofTeam
    .toSorted((a, b) => (unitNumberOf(a.title) ?? 0) - (unitNumberOf(b.title) ?? 0))
    .map(({ id }) => id)
  for (const [at, { id }] of chapters.entries()) {
    if (added.has(id)) order.splice(order.indexOf(chapters[at - 1]?.id ?? '') + 1, 0, id)
  }
  const here = new Set(chapters.map(({ id }) => id))
  const numbers = new Map(order.filter((id) => here.has(id)).map((id, at) => [id, at + 1]))
  return chapters.flatMap(({ id, title }) => {
    const number = numbers.get(id)
    return number && number !== unitNumberOf(title) ? { id, title: normalizeShortDramaEpisodeTitle(title, number) } : []
  })
}

/** The text follows, as it does when its author gives the episode another title. */
function writeTitle(db: SqliteDatabase, projectId: string, { id, title, former }: Titled & { former: string }): void {
  const text = readStoredChapterBody(db, projectId, id) ?? ''
  const content = carryHeading(text, former, title)
  const body = content === text ? {} : { content, word_count: getChapterCharacterCount(content) }
  updateRow(db, TABLES.chapters, { project_id: projectId, id, title, ...body })
}

/**
 * Called once a team's episodes have come, with what was here `before`. With two of one number, or a gap, the author could
 * publish nothing. What he has numbered so himself stays, and so does a script of which the team has not heard: he decides.
 * Answers the records that have new titles.
 */
export function settleNumbers(db: SqliteDatabase, projectId: string, before?: Numbering) {
  const now = readNumbering(db, projectId)
  const isHisOwnDoing = before && areCounted(before.ofTeam) && !areCounted(before.chapters)
  if (areCounted(now.chapters) || !areCounted(now.ofTeam) || isHisOwnDoing) return []
  const here = new Map(now.chapters.map((chapter) => [chapter.id, chapter]))
  const isKnown = ({ id: entityId }: Titled) =>
    here.has(entityId) || readSyncRow(db, projectId, { entityType: 'chapter', entityId })?.deleted
  const moved = numberAnew(now)
  const isUnheard = ({ id }: Titled) => before && now.added.has(id) && hasWrittenContent(here.get(id)!, now.context)
  if (!now.ofTeam.every(isKnown) || moved.some(isUnheard)) return []

  const tellerOf = linkChapters(moved.map((chapter) => ({ ...here.get(chapter.id)!, ...chapter })))
  const items = now.outlineItems.map((item) => {
    const { id = '', title = '' } = tellerOf(item) ?? {}
    return { ...item, title: followNumber(item.title, here.get(id)?.title ?? title, title) }
  })
  const volumes = withPresentRanges(now.outlineVolumes, (before ?? now).outlineItems, items)
  const write = (table: Table, entityType: string, held: readonly Titled[], present: readonly Titled[]) =>
    present.flatMap(({ id, title }, at) => {
      if (title === held[at]?.title) return []
      updateRow(db, table, { project_id: projectId, id, title })
      return { entityType, entityId: id, title, isNews: false }
    })
  return [
    ...moved.map(({ id, title }) => {
      writeTitle(db, projectId, { id, title, former: here.get(id)!.title })
      return { entityType: 'chapter', entityId: id, title, isNews: now.added.has(id) }
    }),
    ...write(TABLES.outlineItems, 'outline_item', now.outlineItems, items),
    ...write(TABLES.outlineVolumes, 'outline_volume', now.outlineVolumes, volumes),
  ]
}

/**
 * For episodes that were published in the same moment as a teammate's: whichever stands behind another one of its number
 * in the team's order counts as not published yet, and moves on.
 */
export function giveWay(
  db: SqliteDatabase,
  projectId: string,
  published: ReadonlySet<string>,
  teamOrder: readonly string[],
) {
  const { chapters } = readNumbering(db, projectId)
  const placeOf = new Map(teamOrder.map((id, at) => [id, at]))
  const isSecond = ({ id, title }: Titled) =>
    chapters.some(
      (other) =>
        !published.has(other.id) &&
        unitNumberOf(other.title) === unitNumberOf(title) &&
        (placeOf.get(other.id) ?? Number.POSITIVE_INFINITY) < (placeOf.get(id) ?? 0),
    )
  const late = chapters.filter((chapter) => published.has(chapter.id) && isSecond(chapter)).map(({ id }) => id)
  if (late.length === 0) return []
  forgetPublication(db, projectId, late)
  return settleNumbers(db, projectId)
}

// Until it is published, what was added or deleted on this machine keeps its place among the team's episodes, whatever
// those are numbered by now.
import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredChapterBody } from '@main/workspace/chapters'
import { readStoredPlan } from '@main/workspace/plan-links'
import { updateRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { carryHeading, retitled } from '@shared/chapters/heading'
import { inListOrder } from '@shared/cloud-sync/list-order'
import { followNumber, withPresentRanges } from '@shared/outline/moved-numbers'
import { areCounted, unitNumberOf } from '@shared/outline/next-number'
import { extractShortDramaEpisodeNumber, normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asRecord, isSameValue, nowIso, trimmedText } from '@shared/values'
import { readListOrderOfCloud } from '../entities/list-order'
import { WORKSPACE_ENTITY_SQLITE_TABLE } from '../entities/tables'
import { readTitlesOfTeam } from '../state/agreed'
import { readPublishedWorkspaceCloudChapterIds } from '../state/binding'
import { readOpenCloudWorkspaceConflicts } from '../state/conflicts'
import { readSyncRow } from '../state/dirty'
import { arrangeItems, isTeamDrama } from './episode-items'
import { type PullNews, tellNews } from './news'
import { createPagePatch } from './page-patch'

interface Titled {
  id: string
  title: string
}

interface Summarized extends Titled {
  summary: string
}

export type Numbering = ReturnType<typeof readNumbering>

/** The episodes here, those of them that the team does not know, and the team's own list. */
export function readNumbering(db: SqliteDatabase, projectId: string) {
  const plan = readStoredPlan(db, projectId)
  const chapters = chaptersOfBook(plan.chapters)
  const conflicts = readOpenCloudWorkspaceConflicts(db, projectId)
  const published = readPublishedWorkspaceCloudChapterIds(db, projectId)
  const added = new Set(chapters.flatMap(({ id }) => (published.has(id) ? [] : id)))
  // While the author decides between two versions, nothing else tells how the team calls the chapter by now.
  const disputed = new Map(
    conflicts.map(({ entityId, remotePayload }) => [entityId, trimmedText(asRecord(remotePayload).title)]),
  )
  const ofTeam = readTitlesOfTeam(db, projectId).map(({ id, title }) => ({ id, title: disputed.get(id) || title }))
  return { ...plan, chapters, added, ofTeam }
}

/** An author may well number them otherwise than they stand. */
const areInOrder = (episodes: readonly Titled[]) => episodes.every(({ title }, at) => unitNumberOf(title) === at + 1)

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
function writeTitle(db: SqliteDatabase, projectId: string, chapter: Summarized, title: string): void {
  const { id } = chapter
  const { summary } = retitled(chapter, title)
  const text = readStoredChapterBody(db, projectId, id) ?? ''
  const content = carryHeading(text, chapter.title, title)
  const body = content === text ? {} : { content, word_count: getChapterCharacterCount(content) }
  updateRow(db, TABLES.chapters, { project_id: projectId, id, title, summary, ...body })
}

/** Answers the records that have another title than before. */
function writeTitles(
  db: SqliteDatabase,
  projectId: string,
  entityType: 'outline_item' | 'outline_volume',
  held: readonly Titled[],
  present: readonly Summarized[],
) {
  return present.flatMap(({ id, title, summary }, at) => {
    if (title === held[at]?.title) return []
    updateRow(db, WORKSPACE_ENTITY_SQLITE_TABLE[entityType].target, { project_id: projectId, id, title, summary })
    return { entityType, entityId: id, title, isNews: false }
  })
}

/** An item of the plan has its place from its episode, and its number, if it has one. Answers the items that have got others. */
function settlePlaces(db: SqliteDatabase, projectId: string) {
  const moved = arrangeItems(db, projectId).map((entityId) => {
    return { entityType: 'outline_item' as const, entityId, title: '', isNews: false }
  })
  const plan = readStoredPlan(db, projectId)
  const { chapterOf } = bookOf(plan)
  const numbered = plan.outlineItems.map((item) => {
    const { title = '' } = (extractShortDramaEpisodeNumber(item.title) && chapterOf(item.id)) || {}
    return retitled(item, followNumber(item.title, item.title, title))
  })
  return [...moved, ...writeTitles(db, projectId, 'outline_item', plan.outlineItems, numbered)]
}

/** Gives all episodes their numbers; their texts and the outline follow. Answers the records with new titles: `own` are news. */
function renumber(db: SqliteDatabase, projectId: string, now: Numbering, own: ReadonlySet<string>) {
  const here = new Map(now.chapters.map((chapter) => [chapter.id, chapter]))
  const chapters = numberAnew(now).map(({ id, title }) => {
    writeTitle(db, projectId, here.get(id)!, title)
    return { entityType: 'chapter' as const, entityId: id, title, isNews: own.has(id) }
  })
  return [...chapters, ...settlePlaces(db, projectId)]
}

/** Groups tell which episodes lie in them. */
function countGroups(db: SqliteDatabase, projectId: string, former: Numbering) {
  const { outlineItems, outlineVolumes } = readStoredPlan(db, projectId)
  const volumes = withPresentRanges(outlineVolumes, former.outlineItems, outlineItems)
  return writeTitles(db, projectId, 'outline_volume', outlineVolumes, volumes)
}

/**
 * Called once a team's episodes have come, with what was here `before`. With two of one number, or a gap, the author could
 * publish nothing. What he has numbered so himself stays.
 */
export function settleNumbers(
  db: SqliteDatabase,
  projectId: string,
  before: Numbering,
  isHisOwnDoing = areCounted(before.ofTeam) && !areCounted(before.chapters),
) {
  const now = readNumbering(db, projectId)
  const here = new Set(now.chapters.map(({ id }) => id))
  const isKnown = ({ id: entityId }: Titled) =>
    here.has(entityId) || readSyncRow(db, projectId, { entityType: 'chapter', entityId })?.deleted
  // Where both have numbered them as they stand, the places tell, also of what he has moved here.
  const isByPlace = areInOrder(before.chapters) && areInOrder(episodesOfTeam(db, projectId, now))
  const isCounted = isByPlace ? areInOrder(now.chapters) : areCounted(now.chapters)
  const isSettled = isCounted || !areCounted(now.ofTeam) || isHisOwnDoing || !now.ofTeam.every(isKnown)
  const counted = isByPlace ? { ...now, added: here, ofTeam: [] } : now
  const moved = isSettled ? settlePlaces(db, projectId) : renumber(db, projectId, counted, before.added)
  return [...moved, ...countGroups(db, projectId, before)]
}

/**
 * With two of one number in the team, or a gap, nobody could publish: an episode that was added here, or kept while the team
 * has deleted it, goes alone only where it goes on with the team's numbers.
 */
export function assertFitsNumbersOfTeam(db: SqliteDatabase, projectId: string, chapterId: string): void {
  const { chapters, ofTeam } = readNumbering(db, projectId)
  const sent = chapters.filter(({ id, title }) => id === chapterId && unitNumberOf(title))
  if (isTeamDrama(db, projectId) && areCounted(ofTeam) && !areCounted([...ofTeam, ...sent]))
    throw new Error('这一集的集号接不上团队版。请点“更新全部团队版”，连同其他分集的集号一起发布')
}

/** In the team's order, and as it numbers them. */
function episodesOfTeam(db: SqliteDatabase, projectId: string, { ofTeam }: Numbering): Titled[] {
  const titles = new Map(ofTeam.map((episode) => [episode.id, episode]))
  return inListOrder([...titles.keys()], readListOrderOfCloud(db, projectId).chapters ?? []).map(
    (id) => titles.get(id)!,
  )
}

/** Whether the team has still to hear of a number after this publication. */
export function isTeamMiscounted(db: SqliteDatabase, projectId: string, published: Numbering): boolean {
  if (!areCounted(published.chapters)) return false
  const episodes = episodesOfTeam(db, projectId, readNumbering(db, projectId))
  return areInOrder(published.chapters) ? !areInOrder(episodes) : !areCounted(episodes)
}

/**
 * Called after a publication, with what was published. A teammate who has published in the same moment knew nothing of it:
 * what he has added or deleted keeps its place among the episodes from here.
 */
export function settlePublishedNumbers(db: SqliteDatabase, projectId: string, published: Numbering) {
  if (!isTeamMiscounted(db, projectId, published)) return settlePlaces(db, projectId)
  const now = readNumbering(db, projectId)
  const known = new Set(published.chapters.map(({ id }) => id))
  const added = new Set(now.chapters.flatMap(({ id }) => (known.has(id) ? [] : id)))
  // Other numbers than the team's are the author's own of these seconds.
  const [here, there] = [now.chapters, now.ofTeam].map((list) => new Map(list.map(({ id, title }) => [id, title])))
  const ofTeam = published.chapters.map(({ id, title }) => {
    const own = here!.get(id) ?? title
    return { id, title: unitNumberOf(own) === unitNumberOf(there!.get(id) ?? own) ? title : own }
  })
  const moved = renumber(db, projectId, { ...now, added, ofTeam }, published.added)
  return [...moved, ...countGroups(db, projectId, published)]
}

/** Whether the episodes of both stand in the same order, by their places and by their numbers. */
export function areArrangedAlike(one: Numbering, other: Numbering): boolean {
  const idsOf = (episodes: readonly Titled[], { chapters }: Numbering) => {
    const held = new Set(chapters.map(({ id }) => id))
    return episodes.flatMap(({ id }) => (held.has(id) ? id : []))
  }
  const byNumber = ({ chapters }: Numbering) =>
    chapters.toSorted((a, b) => (unitNumberOf(a.title) ?? 0) - (unitNumberOf(b.title) ?? 0))
  return (
    isSameValue(idsOf(one.chapters, other), idsOf(other.chapters, one)) &&
    isSameValue(idsOf(byNumber(one), other), idsOf(byNumber(other), one))
  )
}

/** His own new episodes are what an author looks for by their numbers. */
export const newsOfNumbers = (renumbered: ReturnType<typeof renumber>): PullNews[] =>
  renumbered.flatMap(({ isNews, title }) => (isNews ? { kind: 'renumbered', payload: { title } } : []))

/** What pages have to show of it, and their author to know. */
export function pagePatchOfNumbers(db: SqliteDatabase, projectId: string, renumbered: ReturnType<typeof renumber>) {
  if (renumbered.length === 0) return []
  const written = renumbered.map((record) => ({ op: 'upsert' as const, updatedAt: nowIso(), ...record }))
  const writtenBodies = renumbered.flatMap(({ entityType, entityId }) => (entityType === 'chapter' ? entityId : []))
  const notice = tellNews(db, projectId, newsOfNumbers(renumbered))
  return [{ ...createPagePatch(db, projectId, written, { writtenBodies }), ...(notice && { notice }) }]
}

// What the author has changed in the records of a story, for requests that are told older texts beside them.
import { bookOf } from '@shared/chapters/book'
import { tellingFormerNames } from '@shared/characters/former-names'
import { buildAssetNameIndex, episodeAssetGroups } from '@shared/episodes/name-index'
import { createPeopleReader } from '@shared/episodes/people-in'
import type { AssetDeletions, DeletedAsset } from '@shared/extraction/types'
import { hasLowerNumber } from '@shared/outline/next-number'
import type { ProjectRecord } from '@shared/projects/types'
import { DRAMA_PLATFORMS, dramaModeOfPlatform } from '@shared/short-drama/drama-mode'
import { collapseWhitespace } from '@shared/text/plain-text'
import { normalizeSearchValue } from '@shared/text/search'
import type { PlotThread, ProjectWorkspace } from '@shared/workspace/types'
import { asTie, describeTie, type Tie } from './known-material'
import { byName, byTitle } from './merge-records'

/** Of each kind the latest. */
const TOLD_OF_EACH = 40

interface Paper {
  /** As names are compared. */
  text: string
  /** The ids of those whom it names. */
  people: ReadonlySet<string>
  /** It has other words for each of them than its title. */
  listsThreads: boolean
}

type Change = [told: string, isIn: (paper: Paper) => boolean]

/** `now` may hold the former name. */
function isNamed(name: string, now = '') {
  const called = normalizeSearchValue(name)
  const rest = (text: string) => (now ? text.replaceAll(normalizeSearchValue(now), ' ') : text)
  return ({ text }: Paper) => called.length > 1 && text.includes(called) && rest(text).includes(called)
}

const isThread = (title: string) => (paper: Paper) => paper.listsThreads || isNamed(title)(paper)

const isPair =
  ({ fromCharacterId: from, toCharacterId: to }: Tie) =>
  ({ people }: Paper) =>
    people.has(from) && people.has(to)

const idOfDeleted = (name: string) => `deleted/${name}`
const isPerson =
  (name: string) =>
  ({ people }: Paper) =>
    people.has(idOfDeleted(name))

const deletedIn = ({ assetExtractionState }: ProjectWorkspace, type: keyof AssetDeletions) =>
  Object.values<DeletedAsset>(assetExtractionState.deleted?.[type] ?? {}).sort((one, other) =>
    other.deletedAt.localeCompare(one.deletedAt),
  )

/** Nobody who was merged into another, or has a card again. */
function deletedPeople(book: ProjectWorkspace): DeletedAsset[] {
  const deleted = deletedIn(book, 'characters')
  if (deleted.length === 0) return []
  const { find } = buildAssetNameIndex(episodeAssetGroups({ characters: book.characters, scenes: [] }))
  return deleted.filter(({ name }) => find('character', name).size === 0)
}

/** What the author has deleted, or calls otherwise `now`. */
export function formerTies(book: ProjectWorkspace): (Tie & { now?: string })[] {
  const ties = book.characterRelationships
  const renamed = ties.flatMap((tie) => (tie.formerNames ?? []).map((type) => ({ ...tie, type, now: tie.type })))
  return [...deletedIn(book, 'characterRelationships').map(asTie), ...renamed].filter(
    (former) => !ties.some((tie) => isEqualTie(tie, former)),
  )
}

export const isEqualTie = (one: Tie, other: Tie): boolean =>
  one.fromCharacterId === other.fromCharacterId && one.toCharacterId === other.toCharacterId && one.type === other.type

/** The texts in which the author has changed the plot, the latest first. All others go on telling the former one. */
function rewrittenTexts({ outlineVolumes, worldviewEntries, characters }: ProjectWorkspace): Change[] {
  const texts = [
    ...outlineVolumes.flatMap(({ title, summary, workflowDocuments, rewrittenAt }) => [
      // Most requests tell the documents alone.
      { name: `《${title}》的摘要“${collapseWhitespace(summary)}”`, at: rewrittenAt?.summary },
      ...workflowDocuments.map((document) => ({ name: `《${document.title}》`, at: rewrittenAt?.[document.key] })),
    ]),
    ...worldviewEntries.map(({ title, rewrittenAt: at }) => ({ name: `设定“${title}”`, at })),
    ...characters.map(({ name, rewrittenAt: at }) => ({ name: `角色“${name}”`, at })),
  ]
  const latest = texts.flatMap(({ name, at }) => (at ? { name, at } : [])).sort((a, b) => b.at.localeCompare(a.at))
  const names = latest.map(({ name }) => name).join('、')
  return names ? [[`剧情照改写过的写，越靠前的越新：${names}`, () => true]] : []
}

/** What is there again, or goes without saying, isn't told. */
function changesOfRecords(book: ProjectWorkspace, people = deletedPeople(book)): Change[][] {
  const { characters, organizations, worldviewEntries, plotThreads } = book
  const deleted = (label: string, gone: DeletedAsset[], isToldIn: (name: string) => Change[1] = isNamed) =>
    gone.map(({ name }): Change => [`${label}“${name}”已删去`, isToldIn(name)])
  const absentFrom = (present: string[], type: keyof AssetDeletions) =>
    deletedIn(book, type).filter((one) => !present.includes(byName(one)))
  const renamed = (name: string, former: readonly string[] = []) =>
    former.map((old): Change => [`“${old}”改名为“${name}”`, isNamed(old, name)])
  const formerNamesOf = tellingFormerNames(characters)
  const cast = new Set(characters.map(({ id }) => id))
  return [
    rewrittenTexts(book),
    deleted('角色', people, isPerson),
    deleted('组织', absentFrom(organizations.map(byName), 'organizations')),
    deleted('设定', absentFrom(worldviewEntries.map(byTitle), 'worldviewEntries')),
    deleted('线索', absentFrom(plotThreads.map(byTitle), 'plotThreads'), isThread),
    formerTies(book)
      .filter((tie) => cast.has(tie.fromCharacterId) && cast.has(tie.toCharacterId))
      .map((tie) => [describeTie(tie, characters) + (tie.now ? `改成了${tie.now}` : '已删去'), isPair(tie)]),
    characters.flatMap((one) => renamed(one.name, formerNamesOf(one))),
    organizations.flatMap(({ name, formerNames }) => renamed(name, formerNames)),
    [...worldviewEntries, ...plotThreads].flatMap(({ title, formerNames }) => renamed(title, formerNames)),
  ]
}

/** Where one chapter is written, what it closes itself or a later one closes is open, and what a later one plants unknown. */
export function isOpenAt({ chapters }: { chapters: readonly { id: string }[] }, chapterId = '', isKnown = false) {
  const places = new Map(chapters.map(({ id }, place) => [id, place]))
  const here = places.get(chapterId) ?? Number.POSITIVE_INFINITY
  return ({ status, openedInChapterId, closedInChapterId = '' }: PlotThread) =>
    (status === 'open' || (places.get(closedInChapterId) ?? -1) >= here) &&
    (!isKnown || (places.get(openedInChapterId) ?? -1) <= here)
}

function closingsBefore(book: ProjectWorkspace, chapterId?: string): Change[] {
  const isOpen = isOpenAt(book, chapterId)
  const closed = book.plotThreads.filter((thread) => !isOpen(thread))
  return closed.toReversed().map(({ title, closedInChapterId }) => {
    const place = book.chapters.find(({ id }) => id === closedInChapterId)
    return [`线索“${title}”已${place ? `在《${place.title}》` : ''}收尾`, isThread(title)]
  })
}

/** Whoever wrote by the plan has counted without the chapters that were put between since. */
function movedNumbers(book: ProjectWorkspace): Change[] {
  const { itemOf } = bookOf(book)
  if (!book.chapters.some((chapter) => hasLowerNumber(itemOf(chapter)?.title ?? '', chapter.title))) return []
  const told = '插入或拆分章节以后章号移动过，资料里的第几章可能是从前的，以剧情为准'
  return [[told, ({ text }) => /第[\s\d一二三四五六七八九十百]+章/.test(text)]]
}

export type Market = Pick<ProjectRecord, 'targetPlatform' | 'dramaMode'>

const MARKETS = { domestic: '国内短剧', overseas: '海外短剧' } as const

/** A new drama may have the preset platform of the other market: then nobody has chosen it. */
function marketOf({ targetPlatform, dramaMode }: Market): Change[] {
  if (dramaModeOfPlatform(targetPlatform) !== dramaMode) return []
  const other = dramaMode === 'domestic' ? 'overseas' : 'domestic'
  const named = [MARKETS[other], ...DRAMA_PLATFORMS[other]].map((name) => isNamed(name))
  return [[`现在是投放${targetPlatform}的${MARKETS[dramaMode]}`, (paper) => named.some((isIn) => isIn(paper))]]
}

const tell = (changes: Change[][], isTold: (change: Change) => boolean) =>
  changes.flatMap((kind) =>
    kind
      .filter(isTold)
      .slice(0, TOLD_OF_EACH)
      .map(([told]) => told),
  )

/** All of it, for whoever fills up what a story lacks. Blank when there is none. */
export function describeAuthorChanges(book: ProjectWorkspace): string {
  const told = tell(changesOfRecords(book), () => true)
  return told.length > 0 ? `作者后来改了这些，删去的不要再写进来，改过的照新的写：${told.join('；')}。` : ''
}

/** Of what an older text names: what its author has deleted, closed, renamed or tied otherwise since. */
export function createChangesReader(
  book: ProjectWorkspace,
  project?: Market,
  chapterId?: string,
): (paper: { key: string; content: string }) => string[] {
  const people = deletedPeople(book)
  const since = [closingsBefore(book, chapterId), movedNumbers(book), project ? marketOf(project) : []]
  const changes = [...changesOfRecords(book, people), ...since]
  if (changes.flat().length === 0) return () => []
  const peopleIn = createPeopleReader([
    ...book.characters,
    ...people.map(({ name, aliases }) => ({ id: idOfDeleted(name), name, formerNames: aliases })),
  ])
  return ({ key, content }) => {
    const paper = {
      text: normalizeSearchValue(content),
      people: new Set(peopleIn(content)),
      listsThreads: key.endsWith('pending_hooks'),
    }
    return tell(changes, ([, isIn]) => isIn(paper))
  }
}

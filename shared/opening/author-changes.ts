// What the author has changed in the records of a story, for requests that are told older texts beside them.
import { tellingFormerNames } from '@shared/characters/former-names'
import { createPeopleReader } from '@shared/episodes/people-in'
import type { DeletedAsset, StoryMaterialType } from '@shared/extraction/types'
import { normalizeSearchValue } from '@shared/text/search'
import type { PlotThread, ProjectWorkspace } from '@shared/workspace/types'
import { asTie, describeTie, type Tie } from './known-material'
import { byName, byTitle } from './merge-records'
import { createPersonFinder } from './references'

/** Of each kind the latest. */
const TOLD_OF_EACH = 40

type Kind = 'characters' | StoryMaterialType

/** What is there again, or goes without saying, isn't told. */
function deletedOf(type: Kind, { assetExtractionState }: ProjectWorkspace, isTold: (one: DeletedAsset) => boolean) {
  const deleted: DeletedAsset[] = Object.values(assetExtractionState.deleted?.[type] ?? {})
  return deleted
    .filter(isTold)
    .sort((one, other) => other.deletedAt.localeCompare(one.deletedAt))
    .slice(0, TOLD_OF_EACH)
}

function deletedRecords(workspace: ProjectWorkspace): [kind: Kind, label: string, deleted: DeletedAsset[]][] {
  const { characters, organizations, worldviewEntries, plotThreads, characterRelationships } = workspace
  const personNamed = createPersonFinder(characters)
  const isIn = (keys: string[]) => (one: DeletedAsset) => !keys.includes(byName(one))
  const ids = new Set(characters.map(({ id }) => id))
  const isOfCast = (one: DeletedAsset) => {
    const { fromCharacterId: from, toCharacterId: to, type } = asTie(one)
    const isThere = characterRelationships.some(
      (tie) => tie.fromCharacterId === from && tie.toCharacterId === to && tie.type === type,
    )
    return ids.has(from) && ids.has(to) && !isThere
  }
  return [
    ['characters', '角色', deletedOf('characters', workspace, ({ name }) => !personNamed(name))],
    ['organizations', '组织', deletedOf('organizations', workspace, isIn(organizations.map(byName)))],
    ['characterRelationships', '关系', deletedOf('characterRelationships', workspace, isOfCast)],
    ['worldviewEntries', '设定', deletedOf('worldviewEntries', workspace, isIn(worldviewEntries.map(byTitle)))],
    ['plotThreads', '线索', deletedOf('plotThreads', workspace, isIn(plotThreads.map(byTitle)))],
  ]
}

/** What each is called now, and was called before. */
function renamedRecords({ characters, organizations, worldviewEntries, plotThreads }: ProjectWorkspace) {
  const formerNamesOf = tellingFormerNames(characters)
  const renamed = [
    ...characters.map((one) => [one.name, formerNamesOf(one)] as const),
    ...organizations.map(({ name, formerNames = [] }) => [name, formerNames] as const),
    ...[...worldviewEntries, ...plotThreads].map(({ title, formerNames = [] }) => [title, formerNames] as const),
  ]
  return renamed.filter(([, former]) => former.length > 0)
}

/** Blank when the author has done neither. */
export function describeAuthorChanges(workspace: ProjectWorkspace): string {
  const deleted = deletedRecords(workspace).flatMap(([kind, label, records]) => {
    const names = records.map((one) =>
      kind === 'characterRelationships' ? describeTie(asTie(one), workspace.characters) : one.name,
    )
    return names.length > 0 ? `${label}：${names.join('、')}` : []
  })
  const renamed = renamedRecords(workspace).slice(0, TOLD_OF_EACH)
  return [
    deleted.length > 0 && `作者已经删去这些内容，不要再写进来：${deleted.join('；')}。`,
    renamed.length > 0 &&
      `作者已经改名，只用新名：${renamed.map(([name, former]) => `${former.join('、')} → ${name}`).join('；')}。`,
  ]
    .filter(Boolean)
    .join('\n')
}

/** Where one chapter is written, what it closes itself or a later one closes is open. */
export function isOpenAt({ chapters }: { chapters: readonly { id: string }[] }, chapterId = '') {
  const places = new Map(chapters.map(({ id }, place) => [id, place]))
  const here = places.get(chapterId) ?? Number.POSITIVE_INFINITY
  return ({ status, closedInChapterId = '' }: PlotThread) =>
    status === 'open' || (places.get(closedInChapterId) ?? -1) >= here
}

interface Paper {
  /** As names are compared. */
  text: string
  /** The ids of those whom it names. */
  people: ReadonlySet<string>
  /** It has other words for each of them than its title. */
  listsThreads: boolean
}

type Change = [told: string, isIn: (paper: Paper) => boolean]

function isNamed(name: string) {
  const called = normalizeSearchValue(name)
  return ({ text }: Paper) => called.length > 1 && text.includes(called)
}

const isThread = (title: string) => (paper: Paper) => paper.listsThreads || isNamed(title)(paper)

const isPair =
  ({ fromCharacterId: from, toCharacterId: to }: Tie) =>
  ({ people }: Paper) =>
    people.has(from) && people.has(to)

/** Of what an older text names: what its author has deleted, closed, renamed or tied otherwise since. */
export function createChangesReader(
  book: ProjectWorkspace,
  chapterId?: string,
): (text: string, listsThreads: boolean) => string[] {
  const { characters, characterRelationships, plotThreads } = book
  const deleted = deletedRecords(book)
  const goneId = ({ name }: DeletedAsset) => `deleted/${name}`
  const isDeletedIn = (kind: Kind, one: DeletedAsset): Change[1] => {
    if (kind === 'characters') return ({ people }) => people.has(goneId(one))
    if (kind === 'characterRelationships') return isPair(asTie(one))
    return kind === 'plotThreads' ? isThread(one.name) : isNamed(one.name)
  }
  const isOpen = isOpenAt(book, chapterId)
  const changes: Change[] = [
    ...deleted.flatMap(([kind, label, records]) =>
      records.map((one): Change => {
        const name = kind === 'characterRelationships' ? describeTie(asTie(one), characters) : `${label}“${one.name}”`
        return [`${name}已删去`, isDeletedIn(kind, one)]
      }),
    ),
    ...plotThreads
      .filter((thread) => !isOpen(thread))
      .slice(-TOLD_OF_EACH)
      .map(({ title }): Change => [`线索“${title}”已收尾`, isThread(title)]),
    ...characterRelationships.flatMap((tie): Change[] => {
      const former = tie.formerNames?.join('、')
      return former ? [[`${describeTie({ ...tie, type: former }, characters)}改成了${tie.type}`, isPair(tie)]] : []
    }),
    ...renamedRecords(book).flatMap(([name, former]) =>
      former.map((old): Change => [`“${old}”改名为“${name}”`, isNamed(old)]),
    ),
  ]
  if (changes.length === 0) return () => []
  const gone = deleted.flatMap(([kind, , records]) => (kind === 'characters' ? records : []))
  const peopleIn = createPeopleReader([
    ...characters,
    ...gone.map((one) => ({ id: goneId(one), name: one.name, formerNames: one.aliases })),
  ])
  return (text, listsThreads) => {
    const paper = { text: normalizeSearchValue(text), people: new Set(peopleIn(text)), listsThreads }
    return changes.filter(([, isIn]) => isIn(paper)).map(([told]) => told)
  }
}

// An opening refers to people, volumes and chapters by what they are called, and a model calls them by more than one name.
import type { CharacterCardDraft } from '@shared/ai/tasks/story'
import { findNamed, findOutlineByTitle } from '@shared/assistant/named-records'
import { ALIAS_TAG_PREFIX, aliasesInTags, isFormOfAddress } from '@shared/characters/aliases'
import { tellingFormerNames } from '@shared/characters/former-names'
import { withoutNote } from '@shared/characters/found-names'
import type { CharacterRecord } from '@shared/characters/types'
import type { ProjectKind } from '@shared/projects/types'
import { listed } from '@shared/text/listed'
import { normalizeLookupKey, readUnitTitle } from '@shared/text/unit-titles'
import { unitWordsOf } from '@shared/text/unit-words'
import { trimmedText } from '@shared/values'
import type { OpeningChapter, OpeningRelationship } from './types'

/** What an opening names, but neither it nor the project has. */
export interface OpenEnds {
  relationships: string[]
  /** These stand in a volume that they don't name. */
  outlineItems: string[]
}

/** A model repeats a title with other blanks, case or width of punctuation. */
export const titleKey = (title: unknown): string => normalizeLookupKey(trimmedText(title))

/** Nobody where two could be meant. A name that somebody has given up means him while nobody else is called so. */
export function createPersonFinder(
  characters: readonly CharacterRecord[],
): (name: string) => CharacterRecord | undefined {
  const people = characters.map((character) => ({
    title: titleKey(character.name),
    aliases: aliasesInTags(character.tags).map(titleKey),
    character,
  }))
  const formerNamesOf = tellingFormerNames(characters)
  const renamed = characters.flatMap((character) =>
    formerNamesOf(character).map((name) => ({ title: titleKey(name), character })),
  )
  return (name) => {
    const key = titleKey(name)
    const found = findNamed(people, key)
    const [only, ...others] = found.length > 0 ? found : renamed.filter(({ title }) => title === key)
    return others.length === 0 ? only?.character : undefined
  }
}

/**
 * 谭九（老谭）: the chapters call him by either name and never by both. Any other note becomes a tag, too. `held` are the
 * people of the project.
 */
export function namesApart(
  people: readonly CharacterCardDraft[],
  ties: readonly Pick<OpeningRelationship, 'fromName' | 'toName'>[],
  held: readonly { name: string }[] = [],
): CharacterCardDraft[] {
  const bareOf = ({ name }: { name: string }) => withoutNote(name.trim())
  const called = new Set(ties.flatMap(({ fromName, toName }) => [titleKey(fromName), titleKey(toName)]))
  return people.map((person) => {
    const bare = bareOf(person)
    const note = person.name.trim().slice(bare.length).trim().slice(1, -1).trim()
    if (!note || [...people, ...held].some((other) => other !== person && bareOf(other) === bare)) return person
    const isShortForm = note.length < 4 && !isFormOfAddress(note) && [...note].some((sign) => bare.includes(sign))
    const isName = isShortForm || called.has(titleKey(note))
    return { ...person, name: bare, tags: [...person.tags, isName ? ALIAS_TAG_PREFIX + note : note] }
  })
}

export function bindRelationships<Tie extends Pick<OpeningRelationship, 'fromName' | 'toName'>>(
  relationships: readonly Tie[],
  characters: readonly CharacterRecord[],
) {
  const personNamed = createPersonFinder(characters)
  // A list may say 林晚（女主） or 护卫（甲）, of whom the ties speak as 林晚 and 护卫.
  const personNoted = createPersonFinder(
    characters.map((one) => ({ ...one, name: one.name.split(/[（(]/, 1)[0] ?? '' })),
  )
  const idOf = (name: string) => (personNamed(name) ?? personNoted(name))?.id
  const open: string[] = []
  const bound = relationships.flatMap(({ fromName, toName, ...fields }) => {
    const [fromCharacterId, toCharacterId] = [idOf(fromName), idOf(toName)]
    if (!fromCharacterId || !toCharacterId) open.push(`${fromName} → ${toName}`)
    return fromCharacterId && toCharacterId && fromCharacterId !== toCharacterId
      ? { ...fields, fromCharacterId, toCharacterId }
      : []
  })
  return { bound, open }
}

/** Finds records by the title they have now, or by the one the opening gave them before they were renumbered. */
export function titleLookup<T extends { title: string }>(
  records: readonly T[],
  originals: readonly { title: string }[],
) {
  const keys = records.map((record, index) => [titleKey(record.title), titleKey(originals[index]?.title)])
  return (title: unknown): T[] => {
    const key = titleKey(title)
    return key ? records.filter((_, index) => keys[index]?.includes(key)) : []
  }
}

/** Whether a chapter is called 夜渡 of 第3章：夜渡. The lists and the exported book show its number, too. */
export const lacksNumber = (title: string, whole: string) =>
  whole.endsWith(title) && readUnitTitle(whole.slice(0, -title.length))?.name === ''

/** The outline item of each chapter. Items of the same title go to their chapters in order. */
export function itemsOfChapters<Item>(
  chapters: readonly OpeningChapter[],
  itemsTitled: (title: string) => readonly Item[],
): (Item | undefined)[] {
  const bound = new Set<Item | undefined>()
  const freeItemTitled = (title: string) => {
    const matches = itemsTitled(title)
    return matches.find((match) => !bound.has(match)) ?? matches[0]
  }
  return chapters.map(({ outlineTitle, title }) => {
    const item = freeItemTitled(outlineTitle) ?? freeItemTitled(title)
    bound.add(item)
    return item
  })
}

/** The chapter in which a plot thread begins: `chapters` are those that the opening has told, as the project has them. */
export function findOpeningChapter<Chapter extends { title: string }>(
  title: string,
  told: readonly { title: string }[],
  chapters: readonly Chapter[],
): Chapter | undefined {
  if (!titleKey(title)) return undefined
  return titleLookup(chapters, told)(title)[0] ?? findOutlineByTitle(chapters, title)
}

/** Blank when nothing is open. */
export function describeOpenEnds({ relationships, outlineItems }: OpenEnds, kind: ProjectKind): string {
  const { outline, volume } = unitWordsOf(kind)
  return [
    relationships.length > 0 && `这些关系找不到对应的人物，没有写入：${listed(relationships, '条')}`,
    outlineItems.length > 0 && `这些${outline}找不到所属的${volume}，请核对位置：${listed(outlineItems, '条')}`,
  ]
    .filter(Boolean)
    .join('；')
}

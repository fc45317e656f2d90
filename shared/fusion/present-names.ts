// Who was renamed in the project is told to a model by the new name. Texts that are written keep the old one.
import { aliasesInTags, isFormOfAddress } from '@shared/characters/aliases'
import { withoutNote } from '@shared/characters/found-names'
import type { CharacterRecord } from '@shared/characters/types'
import { recordList, trimmedText, uniqueBy } from '@shared/values'
import type { FusionCharacter, FusionWorkspaceState } from './types'

type Card = Pick<CharacterRecord, 'id' | 'name' | 'tags'>

/** A renamed card keeps the former name as an alias while the book uses it. Many are called 师父 by somebody. */
function findRenamed<T extends Card>(name: string, cards: readonly T[]): T | undefined {
  if (isFormOfAddress(name) || cards.some((card) => card.name.trim() === name)) return undefined
  const [renamed, ...others] = cards.filter(({ tags }) => aliasesInTags(tags).includes(name))
  return others.length === 0 ? renamed : undefined
}

const presentName = ({ name, characterId }: Pick<FusionCharacter, 'name' | 'characterId'>, cards: readonly Card[]) =>
  (cards.find(({ id }) => id === characterId) ?? findRenamed(name.trim(), cards))?.name.trim() || name

/** The people of the board who are called otherwise by now, by their former names. */
export function renamedPeople(
  { adaptationCharacterLedger, reverseStages }: FusionWorkspaceState,
  cards: readonly Card[],
): [former: string, present: string][] {
  const derived = recordList(reverseStages.find(({ id }) => id === 'characters')?.written?.characters)
  const people = [...adaptationCharacterLedger, ...derived.map(({ name }) => ({ name: trimmedText(name) }))]
  const names = people.map((person): [string, string] => [person.name, presentName(person, cards)])
  return uniqueBy(
    names.filter(([former, present]) => former && former !== present),
    (pair) => pair.join('\n'),
  )
}

/**
 * For requests. Whom the adaptation has left out or merged into another, and the author has given a card since, is no
 * longer forbidden.
 */
export function withPresentNames(board: FusionWorkspaceState, cards: readonly Card[]): FusionWorkspaceState {
  const cast = board.adaptationCharacterLedger.map((character) => {
    const name = presentName(character, cards)
    return name === character.name ? character : { ...character, name, aliases: [character.name, ...character.aliases] }
  })
  const names = new Map(cast.map(({ id, name }) => [id, name]))
  const isBack = (name: string) =>
    cards.some((card) => [card.name.trim(), withoutNote(card.name.trim())].includes(name.trim()))
  return {
    ...board,
    adaptationCharacterLedger: cast,
    adaptationOmittedCharacters: board.adaptationOmittedCharacters?.filter((name) => !isBack(name)),
    adaptationCharacterMergeLedger: board.adaptationCharacterMergeLedger
      ?.filter(({ sourceCharacterName }) => !isBack(sourceCharacterName))
      .map((merge) => ({
        ...merge,
        targetCharacterName: names.get(merge.targetCharacterId) ?? merge.targetCharacterName,
      })),
  }
}

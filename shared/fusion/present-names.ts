// Who was renamed in the project is told to a model by the new name. Texts that are written keep the old one.
import { aliasesInTags } from '@shared/characters/aliases'
import type { CharacterRecord } from '@shared/characters/types'
import { recordList, trimmedText } from '@shared/values'
import type { FusionWorkspaceState } from './types'

type Person = Pick<CharacterRecord, 'id' | 'name' | 'tags'>

/** The board's people by the name that it knows them by, with the id of their card where it is known. */
function peopleOf({ adaptationCharacterLedger, reverseStages }: FusionWorkspaceState): Map<string, string | undefined> {
  const derived = recordList(reverseStages.find(({ id }) => id === 'characters')?.written?.characters)
  return new Map([
    ...derived.map(({ name }) => [trimmedText(name), undefined] as const),
    ...adaptationCharacterLedger.map(({ name, characterId }) => [name.trim(), characterId] as const),
  ])
}

/** Boards that don't know a card find it by the old name, which it keeps as an alias while the book uses it. */
function presentName(name: string, characterId: string | undefined, cast: readonly Person[]): string {
  const card = cast.find(({ id }) => id === characterId)
  if (card) return card.name.trim() || name
  const isTaken = cast.some((one) => one.name.trim() === name)
  const [renamed, ...others] = isTaken ? [] : cast.filter(({ tags }) => aliasesInTags(tags).includes(name))
  return renamed && others.length === 0 ? renamed.name.trim() : name
}

/** From the former name to the present one. */
export function renamedPeople(board: FusionWorkspaceState, cast: readonly Person[]): Map<string, string> {
  const names = [...peopleOf(board)].map(([name, id]) => [name, presentName(name, id, cast)] as const)
  return new Map(names.filter(([former, present]) => former && former !== present))
}

export function withPresentNames(board: FusionWorkspaceState, cast: readonly Person[]): FusionWorkspaceState {
  const renamed = renamedPeople(board, cast)
  if (renamed.size === 0) return board
  const nameOf = (name: string) => renamed.get(name.trim()) ?? name
  return {
    ...board,
    adaptationCharacterLedger: board.adaptationCharacterLedger.map((character) => ({
      ...character,
      name: nameOf(character.name),
      aliases: renamed.has(character.name.trim()) ? [character.name, ...character.aliases] : character.aliases,
    })),
    adaptationCharacterMergeLedger: board.adaptationCharacterMergeLedger?.map((merge) => ({
      ...merge,
      targetCharacterName: nameOf(merge.targetCharacterName),
    })),
  }
}

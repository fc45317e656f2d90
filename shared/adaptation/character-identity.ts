// A new analysis numbers its people from 1 again, while plot cards, merges and the author's decisions hold the ids of
// the last one. So whoever was known keeps the id, and what the author decided.
import { characterFinder, characterKey, normalizeCharacter, withGapsFilled } from './characters'
import type { AdaptationCharacter, AdaptationRun } from './run-types'

/** Those of the last analysis, and those who were merged away since: found again, they are to be merged again. */
export function knownCharacters(run: AdaptationRun): AdaptationCharacter[] {
  const listed = run.characters.map(normalizeCharacter)
  const ids = new Set(listed.map(({ id }) => id))
  const merged = run.characterMergeLedger
    .filter(({ sourceCharacterId }) => !ids.has(sourceCharacterId))
    .map(({ sourceCharacterId, sourceCharacterName, targetCharacterId }, position) =>
      normalizeCharacter(
        {
          id: sourceCharacterId,
          name: sourceCharacterName,
          userDecision: 'merge',
          mergeTargetId: targetCharacterId,
        },
        position,
      ),
    )
  return [...listed, ...merged]
}

/** The first id with this prefix that nobody has. It is taken from then on. */
export function freeId(prefix: string, from: number, taken: Set<string>): string {
  let number = from
  while (taken.has(`${prefix}-${number}`)) number += 1
  taken.add(`${prefix}-${number}`)
  return `${prefix}-${number}`
}

const isNamesake = (a: AdaptationCharacter, b: AdaptationCharacter) => characterKey(a.name) === characterKey(b.name)

function asKnown(character: AdaptationCharacter, known: AdaptationCharacter): AdaptationCharacter {
  const aliases = [...character.aliases, known.name, ...known.aliases]
  return {
    ...withGapsFilled(character, known),
    id: known.id,
    aliases: [...new Set(aliases)].filter((alias) => characterKey(alias) !== characterKey(character.name)),
    userDecision: character.userDecision === 'pending' ? known.userDecision : character.userDecision,
    mergeTargetId: character.mergeTargetId || known.mergeTargetId,
    userNote: character.userNote || known.userNote,
  }
}

/** The people of an answer in their order, each with an id that means nobody else. */
export function recognizeCharacters(
  answered: readonly AdaptationCharacter[],
  known: readonly AdaptationCharacter[],
): AdaptationCharacter[] {
  const find = characterFinder(known)
  const byId = new Map(known.map((character) => [character.id, character]))
  const names = new Set(answered.map(({ name }) => characterKey(name)))
  const taken = new Set([...known, ...answered].map(({ id }) => id))
  const used = new Set<string>()

  function knownOf(character: AdaptationCharacter): AdaptationCharacter | undefined {
    const sameId = byId.get(character.id)
    const found = sameId && isNamesake(sameId, character) ? sameId : find(character.name)
    if (!found || used.has(found.id)) return undefined
    // An alias does not count when somebody else of the answer bears the name itself.
    return isNamesake(found, character) || !names.has(characterKey(found.name)) ? found : undefined
  }

  return answered.map((character) => {
    const found = knownOf(character)
    const isFree = !byId.has(character.id) && !used.has(character.id)
    const person = found
      ? asKnown(character, found)
      : { ...character, id: isFree ? character.id : freeId('character', answered.length + 1, taken) }
    used.add(person.id)
    return person
  })
}

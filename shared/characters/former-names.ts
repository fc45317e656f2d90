// Plots and scripts go on calling somebody by the name that the author has changed, and a model would go on with it.
import { uniqueBy } from '@shared/values'
import { aliasesInTags } from './aliases'
import { isBorneByMany, withoutNote } from './found-names'

export interface Renamable {
  name: string
  formerNames?: readonly string[]
}

/** Until the author has named the card. */
const NEW_NAME = /^新角色 \d+$/
const MAX_FORMER_NAMES = 12

/** The names that the card bore before `name`. An alias that the author gave is none: he may still be called so. */
export function formerNamesAfter({ name: held, formerNames = [] }: Renamable, name: string): string[] {
  const isFormer = (former: string) =>
    former.length > 1 && former !== withoutNote(name) && !NEW_NAME.test(former) && !isBorneByMany(former)
  return uniqueBy([...formerNames, withoutNote(held)].filter(isFormer), String).slice(-MAX_FORMER_NAMES)
}

/** Those that still lead to their card. What another one is called by now means that one. */
export function tellingFormerNames(characters: readonly Renamable[]): (character: Renamable) => string[] {
  const names = new Set(characters.map(({ name }) => withoutNote(name)))
  return ({ formerNames = [] }) =>
    formerNames.map(withoutNote).filter((name) => !names.has(name) && !isBorneByMany(name))
}

interface Called extends Renamable {
  tags?: readonly { label: string }[]
}

/**
 * By character, the further names that a text has for the cast. An author's 林晚（女主） is 林晚 there, and so are two whom
 * only notes tell apart, unless a card bears that very name. A former name leads to nobody whom another is called like now.
 */
export function aliasesOfCast(cast: readonly Called[]): string[][] {
  const names = new Set(cast.map(({ name }) => name.trim()))
  const called = cast.map(({ name, tags }) => {
    const bare = withoutNote(name.trim())
    return [...aliasesInTags(tags), ...(names.has(bare) ? [] : [bare])]
  })
  const borne = new Set([...names, ...called.flat()])
  return cast.map(({ formerNames = [] }, at) => [
    ...(called[at] ?? []),
    ...formerNames.map(withoutNote).filter((former) => !borne.has(former) && !isBorneByMany(former)),
  ])
}

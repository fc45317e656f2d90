// Which organization, setting, tie or thread of a project an offered one is: also under a name that its author has
// changed, and also when he has deleted it.
import { isNamedMaterial, namesOfMaterial } from '@shared/extraction/deletions'
import type { AssetDeletions, DeletedAsset, StoryMaterialType } from '@shared/extraction/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { LAYOUT_AND_PUNCTUATION } from '@shared/text/plain-text'
import { normalizePlotThreads } from '@shared/workspace/story-records'
import type { CharacterRelationship, ProjectWorkspace } from '@shared/workspace/types'
import { byName, byTitle, type Find, withKey } from './merge-records'
import { titleKey } from './references'

type MaterialOf<Type extends StoryMaterialType> = ProjectWorkspace[Type][number]
type Called = Omit<DeletedAsset, 'deletedAt'>

export type Tie = Pick<CharacterRelationship, 'fromCharacterId' | 'toCharacterId' | 'type'>

const kindOf = (type: string) => (isStandIn(type) ? '' : titleKey(type).replace(/关系$/, ''))

/** 师徒 and 师徒关系 are one tie, 师徒 and 仇人 are two. One without a name may be any. */
export function isSameTie(one: Tie, other: Tie): boolean {
  const [kind, otherKind] = [kindOf(one.type), kindOf(other.type)]
  const isSamePair = one.fromCharacterId === other.fromCharacterId && one.toCharacterId === other.toCharacterId
  return isSamePair && (kind.includes(otherKind) || otherKind.includes(kind))
}

/** 沈棠与顾衍的旧友关系, or the ids of those who are gone. */
export function describeTie(
  { fromCharacterId, toCharacterId, type }: Tie,
  cast: readonly { id: string; name: string }[],
) {
  const [from, to] = [fromCharacterId, toCharacterId].map((id) => cast.find((one) => one.id === id)?.name ?? id)
  return `${from}与${to}的${type.replace(/关系$/, '')}关系`
}

/** A model sets other quotation marks each time. */
const nameKey = (one: Called) => byName(one).replace(LAYOUT_AND_PUNCTUATION, '') || byName(one)
const isSameName = (one: Called, other: Called) => nameKey(one) === nameKey(other)
export const asTie = ({ name: type, fromCharacterId = '', toCharacterId = '' }: Called) => ({
  fromCharacterId,
  toCharacterId,
  type,
})

const IS_SAME: Record<StoryMaterialType, (one: Called, other: Called) => boolean> = {
  organizations: isSameName,
  // A port and the guild that is called after it are two entries.
  worldviewEntries: (one, other) => isSameName(one, other) && one.type === other.type,
  characterRelationships: (one, other) => isSameTie(asTie(one), asTie(other)),
  plotThreads: isSameName,
}

const formerly = (called: Called): Called[] => (called.aliases ?? []).map((name) => ({ ...called, name }))

/** Finds the record by what it is called now, and else by what it was called before. */
export function alsoRenamed<Type extends StoryMaterialType>(
  type: Type,
  find: Find<MaterialOf<Type>>,
): Find<MaterialOf<Type>> {
  const namesOf = namesOfMaterial(type)
  return (list, offered) => {
    const position = find(list, offered)
    if (position >= 0) return position
    const wanted = namesOf(offered)
    return list.findIndex((held) => {
      const now = namesOf(held)
      return [now, ...formerly(now)].some((called) => IS_SAME[type](called, wanted))
    })
  }
}

/** For an answer that was to be something new: a second card of what the project has would help nobody. */
export function assertNewMaterial<Type extends StoryMaterialType>(
  type: Type,
  held: readonly MaterialOf<Type>[],
  offered: readonly MaterialOf<Type>[],
): void {
  const find = alsoRenamed<Type>(type, () => -1)
  const [known] = offered.flatMap((one) => held[find(held, one)] ?? [])
  if (known) throw new Error(`“${namesOfMaterial(type)(known).name}”已经有了，AI 没有写出新的，本次结果未保存`)
}

/** Tells of what is offered, and not in the project, whether the author has deleted it. */
export function deletedMaterialTest<Type extends StoryMaterialType>(
  type: Type,
  { [type]: deleted = {} }: AssetDeletions = {},
): (offered: MaterialOf<Type>) => boolean {
  const namesOf = namesOfMaterial(type)
  const gone = Object.values<DeletedAsset>(deleted).flatMap((one) => [one, ...formerly(one)])
  return (offered) => {
    const wanted = namesOf(offered)
    // A model files a setting under another type each time.
    return gone.some((one) => IS_SAME[type]({ ...one, type: wanted.type }, wanted))
  }
}

/** Tells of found threads whether the project has them, or its author has deleted, renamed or declined them. */
export function knownThreadTest({ plotThreads, assetExtractionState }: ProjectWorkspace): (title: string) => boolean {
  const find = alsoRenamed('plotThreads', withKey(byTitle))
  const isDeleted = deletedMaterialTest('plotThreads', assetExtractionState.deleted)
  return (title) => {
    const [found] = normalizePlotThreads([{ title }])
    return found !== undefined && (find(plotThreads, found) >= 0 || isDeleted(found))
  }
}

const MAX_FORMER_NAMES = 12

/** The record that replaces another one remembers what that was called. */
export function rememberingFormerName<Type extends StoryMaterialType>(
  type: Type,
  held: MaterialOf<Type>,
  next: MaterialOf<Type>,
): MaterialOf<Type> {
  const [before, now] = [held, next].map(namesOfMaterial(type))
  if (!before || !now || before.name === now.name) return next
  const former = [...formerly(before), before].filter((one) => one.name !== now.name && isNamedMaterial(one))
  const names = new Set(former.map(({ name }) => name))
  return { ...next, formerNames: [...names].slice(-MAX_FORMER_NAMES) }
}

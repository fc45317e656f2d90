// Some tags are read by the program itself. Whoever suggests traits for a card does not mean them.
import { isAliasTag } from './aliases'
import { isFormTag } from './form'
import { IMPORTANCE_TAGS } from './tags'

/** By such a tag a card finds its row in Feishu again. */
export const FEISHU_TAG_PREFIX = '飞书·'

const isImportance = (label: string) => label !== '' && Object.values(IMPORTANCE_TAGS).includes(label)
/** A card has one of each. */
const SINGLE = [isFormTag, isImportance]

/** Besides the aliases, which are names. */
export const isReadTag = (label: string): boolean =>
  label.startsWith(FEISHU_TAG_PREFIX) || SINGLE.some((isOfKind) => isOfKind(label))

/** Two forms would cancel each other, so the new one takes the place of the old. */
export const isReplacedBy = (label: string, given: readonly string[]): boolean =>
  !given.includes(label) && SINGLE.some((isOfKind) => isOfKind(label) && given.some(isOfKind))

/** What stays of a card's tags when others are suggested. */
export const keptTags = (held: readonly string[], suggested: readonly string[]): string[] =>
  held.filter((label) => isAliasTag(label) || (isReadTag(label) && !isReplacedBy(label, suggested)))

// How a reading words what it was shown before.
import { SAYS_NONE } from '@shared/ai/reply-values'
import { toSimplified } from '@shared/text/script'

/** Words that stand where a form was left as it is. */
const UNCHANGED =
  /^(?:[-–—/／~…]+|n\/a|unchanged|no changes?|(?:本章|文中|正文)?(?:暂|并|尚)?(?:没有|[无未没])(?:明显|明确|任何|新)?的?(?:变化|改变|变动|更新|变|提及|提到|说明|描写|涉及|交代)|(?:保持|维持)?(?:不变|原状)|同[上前]章?|[与同和](?:上一?章|之前|此前|前文)(?:相同|一致|一样))(?:[（(][^（）()]*[）)])?[。.]?$/i

/** A form that was filled in reports nothing by this. */
export const tellsNothing = (text: string): boolean => SAYS_NONE.test(text) || UNCHANGED.test(text)

const NOTES = /[（(【[][^）)】\]]*[）)】\]]/g
const SMALL_WORDS = /[\p{P}\p{S}\s的了]/gu

function coreOf(text: string): string {
  const plain = toSimplified(text)
  return plain.replace(NOTES, '').replace(SMALL_WORDS, '') || plain
}

/** What a thing is stands at its end: 母亲留下的玉佩 is a 玉佩, and a 剑鞘 no 剑. */
function isShorterFor(short: string, long: string): boolean {
  if (short.at(-1) !== long.at(-1)) return false
  let at = 0
  for (const character of long) if (character === short[at]) at++
  return at === short.length
}

export function isSameWording(one: string, other: string): boolean {
  const [first, second] = [coreOf(one), coreOf(other)]
  return first.length < second.length ? isShorterFor(first, second) : isShorterFor(second, first)
}

/** The entry of the list that the words mean, if they fit only one. */
function entryMeant(list: readonly string[], told: string): string {
  if (list.includes(told)) return told
  const [entry, rival] = list.filter((held) => isSameWording(held, told))
  return entry !== undefined && rival === undefined ? entry : told
}

/** A list of the state after a chapter. */
export function exchangeTexts(
  list: readonly string[],
  removed: readonly string[] = [],
  added: readonly string[] = [],
): string[] {
  const gone = new Set(removed.map((told) => entryMeant(list, told)))
  return [...new Set([...list.filter((entry) => !gone.has(entry)), ...added])]
}

const BEHIND_A_NAME = /^\s*[[［【(（:：]/

/** The name that stands alone or, as a prompt prints it, before its status or description: F1 is not F12. */
export function findPrintedName(names: Iterable<string>, told: string): string | undefined {
  return [...names]
    .filter((name) => told === name || (told.startsWith(name) && BEHIND_A_NAME.test(told.slice(name.length))))
    .sort((one, other) => other.length - one.length)[0]
}

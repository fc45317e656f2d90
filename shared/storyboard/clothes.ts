/** Pattern source of what somebody wears, as the last word for it: 灰布长袍, 绛红宫装. */
export const CLOTHES = '(?:裙|袍|衫|衣|装|服|外套|裤|鞋|靴)'

const ANY_CLOTHES = new RegExp(CLOTHES)
const CLOTHES_AT_END = new RegExp(`${CLOTHES}$`)

/** Of the note in 苏锦（绛红宫装，湿发）, which may also tell a state, a mood or a voice. */
export const clothesIn = (note: string): string[] =>
  note.split(/[^\p{L}\p{N}]+/u).filter((part) => CLOTHES_AT_END.test(part))

/**
 * Whether a look is known to have other clothes than these. 黑色长裙 is a 黑裙, and 白色衬衣 a 白衬衫. One that is told of
 * without its clothes may have any.
 */
export const isDressedOtherwise = (look: string, clothes: string): boolean =>
  ANY_CLOTHES.test(look) &&
  !look
    .split(/[，,、；;。\n]/)
    .some((clause) => [...clothes.slice(0, -1)].every((character) => clause.includes(character)))

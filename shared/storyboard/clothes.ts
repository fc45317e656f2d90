/** Pattern source of what somebody wears, as the last word for it: 灰布长袍, 绛红宫装. */
export const CLOTHES = '(?:裙|袍|衫|衣|装|服|外套|裤|鞋|靴)'

const CLOTHES_AT_END = new RegExp(`${CLOTHES}$`)

/** Of the note in 苏锦（绛红宫装，湿发）, which may also tell a state, a mood or a voice. */
export const clothesIn = (note: string): string[] =>
  note.split(/[^\p{L}\p{N}]+/u).filter((part) => CLOTHES_AT_END.test(part))

/** 黑色长裙 tells of a 黑裙. */
export const tellsOfClothes = (text: string, clothes: string): boolean =>
  text.split(/[，,、；;。\n]/).some((clause) => [...clothes].every((character) => clause.includes(character)))

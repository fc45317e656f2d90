/** Shorter ones are found in any text. */
const MIN_SENTENCE = 6
const LEFT_SHARE = 0.2

/** Whether another text has taken the place of a plain text, and none that its author has only gone over. */
export function isReplacedBy(former: string, text: string, leftShare = LEFT_SHARE): boolean {
  const sentences = former.split(/[。！？!?…\n]+/).filter((sentence) => sentence.trim().length >= MIN_SENTENCE)
  const left = sentences.filter((sentence) => text.includes(sentence.trim()))
  return sentences.length > 0 && left.length < sentences.length * leftShare
}

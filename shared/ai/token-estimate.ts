// No tokenizer of the line is at hand. One estimate serves planning and the tests before sending alike, so that nothing
// that was planned is refused half-way.

/** From here on lie the Chinese characters and their punctuation. */
const FIRST_WIDE = 0x2000

/** One for a Chinese character, half a one for any other, and a tenth on top. */
export function estimateTokens(text: string): number {
  let halves = text.length
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) >= FIRST_WIDE) halves++
  return Math.ceil(halves * 0.55)
}

/** What a line lacks, and where the owner of a model says what it can do. */
export function describeMissingWindow(needed: number, contextWindow = 0): string {
  const [needs, has] = [Math.ceil(needed / 1000) * 1000, contextWindow].map((tokens) => tokens.toLocaleString('en-US'))
  return `需要约 ${needs} token 的上下文窗口，这条线路只有 ${has}。请换一条上下文窗口更大的线路；用自己的模型时，在 .env 的 PLOTVANE_MODEL_CONTEXT 里写明它的大小`
}

export const estimateJsonTokens = (value: unknown): number => estimateTokens(JSON.stringify(value))

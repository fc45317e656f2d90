/** Web editors and old systems leave them behind. Nobody sees them, and within a name or a heading nothing finds it. */
const UNSEEN = /[\u00ad\u200b\u2060\ufeff]|(?![\t\n])\p{Cc}/gu

export const withoutUnseen = (text: string): string => text.replace(UNSEEN, '')

/** A text from elsewhere with line feeds as its only line breaks, and all that can be seen of it. */
export const withPlainLines = (text: string): string =>
  withoutUnseen(text.replace(/\r\n?|[\u0085\u2028\u2029\f\v]/g, '\n'))

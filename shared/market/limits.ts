import { clamp } from '@shared/values'

export const MARKET_CHAPTER_LIMIT = { min: 1, max: 20, usual: 5 }
export const MARKET_BOOK_LIMIT = { min: 1, max: 10, usual: 5 }

/** Whatever converts to a number counts, so null and an empty text give the least. */
function clampLimit(value: unknown, { min, max, usual }: typeof MARKET_BOOK_LIMIT): number {
  const number = Number(value)
  return Number.isFinite(number) ? clamp(Math.trunc(number), min, max) : usual
}

export const clampChapterLimit = (value: unknown) => clampLimit(value, MARKET_CHAPTER_LIMIT)
export const clampBookLimit = (value: unknown) => clampLimit(value, MARKET_BOOK_LIMIT)

import { searchForm } from '@shared/text/search'

export interface SearchWord {
  typed: string
  folded: string
}

/** Whoever looks through hundreds of works names the work and what happens in it: 官船 退婚. */
export function searchWords(typed: string): SearchWord[] {
  const words = typed.split(/\s+/).filter(Boolean)
  return words.map((word) => ({ typed: word, folded: searchForm(word) }))
}

export function matchesWords(words: readonly SearchWord[], ...texts: (string | undefined)[]): boolean {
  const text = searchForm(texts.join('\n'))
  return words.every(({ folded }) => text.includes(folded))
}

import { type CanvasAssetReference, MAX_SEARCH_ALIASES } from '@shared/canvas/asset-reference'
import { normalizeQuery } from '@shared/text/search'
import { cutText } from '@shared/values'
import { pinyin } from 'pinyin-pro'

const MAX_ALIAS_LENGTH = 512
const LABEL_SEPARATOR = ' · '

/** The forms of each text that was ever asked for: they cost more than all else in an index. */
const formsByText = new Map<string, readonly string[]>()

/** The text as it is searched for, its pinyin and the initials of that: 林舟, linzhou, lz. */
function searchFormsOf(text: string, isPerson: boolean): readonly string[] {
  const key = `${isPerson ? 'person' : 'text'} ${text}`
  const known = formsByText.get(key)
  if (known) return known
  const form = normalizeQuery(text)
  // A family name can be read in its own way: 单 is shan, and not dan.
  const options = { toneType: 'none', type: 'array', v: true, surname: isPerson ? 'head' : 'off' } as const
  const syllables = pinyin(form, options).filter((syllable) => /[\p{L}\p{N}]/u.test(syllable))
  const initials = syllables.map(([initial]) => initial)
  const forms = [form, syllables.join(''), initials.join('')].map((alias) => cutText(alias, MAX_ALIAS_LENGTH).trim())
  formsByText.set(key, forms.filter(Boolean))
  return formsByText.get(key)!
}

/** What stands behind the kind in "场景 · 雾港码头". */
export const labelTail = (label: string): string => label.split(LABEL_SEPARATOR).slice(1).join(LABEL_SEPARATOR)

export function searchAliasesFor({ label, category, characterAppearances = [] }: CanvasAssetReference): string[] {
  const aliases = new Set([
    ...searchFormsOf(label, false),
    ...searchFormsOf(labelTail(label), category === 'character'),
    ...characterAppearances.flatMap(({ characterName, appearanceName }) => [
      ...searchFormsOf(characterName, true),
      ...searchFormsOf(appearanceName, false),
    ]),
  ])
  return [...aliases].slice(0, MAX_SEARCH_ALIASES)
}

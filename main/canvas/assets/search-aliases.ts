import { type CanvasAssetReference, MAX_SEARCH_ALIASES } from '@shared/canvas/asset-reference'
import { normalizeQuery } from '@shared/text/search'
import { pinyin } from 'pinyin-pro'

const MAX_ALIAS_LENGTH = 512
const LABEL_SEPARATOR = ' · '

interface Spoken {
  full: string
  initials: string
}

/** Of each text that was ever asked for: they cost more than all else in an index. */
const spokenByText = new Map<string, Spoken>()

/** In pinyin: linzhou and lz for 林舟. */
function spoken(text: string, isPerson: boolean): Spoken {
  const key = `${isPerson ? 'person' : 'text'} ${text}`
  const known = spokenByText.get(key)
  if (known) return known
  // A family name can be read in its own way: 单 is shan, and not dan.
  const options = { toneType: 'none', type: 'array', v: true, surname: isPerson ? 'head' : 'off' } as const
  const syllables = pinyin(normalizeQuery(text), options).filter((syllable) => /[\p{L}\p{N}]/u.test(syllable))
  const found = { full: syllables.join(''), initials: syllables.map(([initial]) => initial).join('') }
  spokenByText.set(key, found)
  return found
}

const kindOf = (label: string): string => label.split(LABEL_SEPARATOR, 1)[0]!

/** What stands behind the kind in "场景 · 雾港码头". */
export const labelTail = (label: string): string => label.slice(kindOf(label).length + LABEL_SEPARATOR.length)

export function searchAliasesFor({ kind, label, category, characterAppearances = [] }: CanvasAssetReference): string[] {
  const aliases = new Set<string>()
  function add(text: string, ...parts: Spoken[]): void {
    const [full, initials] = [parts.map((part) => part.full).join(''), parts.map((part) => part.initials).join('')]
    for (const form of [normalizeQuery(text), full, initials]) {
      const alias = form.slice(0, MAX_ALIAS_LENGTH).trim()
      if (alias) aliases.add(alias)
    }
  }
  const tail = labelTail(label)
  const name = spoken(tail, category === 'character')
  add(label, spoken(kindOf(label), false), name)
  add(tail, name)
  // Who looks for a dress wants no voice.
  for (const { characterName, appearanceName } of kind === 'image' ? characterAppearances : []) {
    add(characterName, spoken(characterName, true))
    add(appearanceName, spoken(appearanceName, false))
  }
  return [...aliases].slice(0, MAX_SEARCH_ALIASES)
}

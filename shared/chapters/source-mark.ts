// What was made from a text, read in it or found right against it keeps the text's mark: a storyboard, a reading for
// characters, a review. Whoever shows it, orders from it or pays for it anew asks here whether it is of the text as it is.
import { fnv1aBase36, textFingerprint } from '@shared/text/fingerprint'
import { collapseWhitespace, getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { episodeOfScenes, withoutSceneNumbers, withScenesOf } from '@shared/text/scene-numbers'
import { anyOf } from '@shared/text/search'
import { formatNumberLike } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'
import { asText, cachedFor } from '@shared/values'
import { diffArrays } from 'diff'
import { withoutHeading } from './heading'

declare const ofStory: unique symbol

/** '' where nobody knows. Only this module makes one. */
export type SourceMark = string & { readonly [ofStory]: true }

const PREFIX = 'story:'
/** 你走？ is said otherwise than 你走。, and 3.5亿 is not 35亿. */
const UNSAID = /(?![?!？！]|(?<=\d)\.(?=\d))[\s\p{P}\p{S}]/gu

export const storedMark = (value: unknown): SourceMark => asText(value).trim() as SourceMark

/** What stood in the mark's place before, and still stands beside it: a teammate's earlier studio knows nothing else. */
export const fingerprintBesideMark = (text: string): string => textFingerprint(collapseWhitespace(text))

type Marked = { sourceMark?: SourceMark } & ({ sourceChapterContentHash: string } | { textHash: string })

/** Of a storyboard, or of a reading for characters, scenes and props. */
export const markIn = (record: Marked): SourceMark =>
  record.sourceMark || storedMark('textHash' in record ? record.textHash : record.sourceChapterContentHash)

/** What a plain text says, for a comparison of any part of it. */
export const wordsToCompare = (text: string): string =>
  withoutSceneNumbers(text).replace(UNSAID, '').replaceAll('？', '?').replaceAll('！', '!')

const storyOf = (text: string) => wordsToCompare(withoutHeading(text.trim()))
const markOfStory = (story: string) => `${PREFIX}${story.length.toString(36)}-${fnv1aBase36(story)}` as SourceMark

/** Of a plain text: what it tells, whatever number and title its chapter has and however it is set. */
export const sourceMarkOf = (text: string): SourceMark => markOfStory(storyOf(text))

/** Of the story that a mark was made of. */
export const lengthInMark = (mark: SourceMark): number => Number.parseInt(mark.slice(PREFIX.length), 36)

/** Where a body is gone, its mark may stand in its place. */
export const isStoryMark = (body: string): body is SourceMark => body.startsWith(PREFIX)

export const sourceMarkOfBody = (body: string): SourceMark =>
  isStoryMark(body) ? body : sourceMarkOf(getPlainTextFromEditorContent(body))

const sentencesOf = (text: string): string[] =>
  withoutHeading(text.trim()).match(/[^。！？!?\n]+[。！？!?”’」』]*/g) ?? []

/**
 * What a text tells otherwise since: its new sentences, and those that are gone or have lost something. None where it tells
 * the same, and undefined where it has become another text, with more than a tenth of its sentences rewritten.
 */
export function editsBetween(before: string, now: string): string[] | undefined {
  const [former, present] = [before, now].map(sentencesOf) as [string[], string[]]
  const [said, says] = [former, present].map((sentences) => sentences.map(wordsToCompare)) as [string[], string[]]
  if (said.join('') === says.join('')) return []
  // A sentence that is replaced counts twice.
  const parts = diffArrays(said, says, { maxEditLength: Math.floor(present.length / 5) })
  const wordsAt = (index: number, kind: 'added' | 'removed') =>
    parts?.[index]?.[kind] ? parts[index].value.join('') : ''
  let [then, at] = [0, 0]
  return parts?.flatMap(({ added, removed, count }, index) => {
    const gone = former.slice(then, (then += added ? 0 : count)).join('')
    const come = present.slice(at, (at += removed ? 0 : count)).join('')
    if (removed) return wordsAt(index + 1, 'added').length < wordsAt(index, 'removed').length ? `（删去：${gone}）` : []
    return added && wordsAt(index - 1, 'removed') !== wordsAt(index, 'added') ? come : []
  })
}

/** What a storyboard keeps of the text that it was made from, or has been found right against. */
export const sourceFieldsOf = (text: string) => ({
  sourceChapterContentHash: fingerprintBesideMark(text),
  sourceMark: sourceMarkOf(text),
  sourceText: text,
  sourceChapterCharacterCount: text.length,
})

const MOST_EPISODES = 200

/** Earlier marks hold the number that the episode had. Each one that it may have had is tried. */
function fitsEarlierMark(mark: string, text: string): boolean {
  const isIt = (candidate: string) => fingerprintBesideMark(candidate) === mark
  if (isIt(text)) return true
  // Many an episode begins with its first scene.
  const { number = episodeOfScenes(text), token = '' } = readUnitTitle(text.trimStart()) ?? {}
  if (!number) return false
  const length = Number.parseInt(mark, 36)
  const hasLength = (candidate: string) => collapseWhitespace(candidate).length === length
  // Most texts have changed in more than a number, which their length tells at once.
  const seen = new Map<number, boolean>()
  return Array.from({ length: MOST_EPISODES }, (_, at) => at + 1).some((former) => {
    const numeral = formatNumberLike(former, token)
    const candidates = () => {
      const headed = token ? text.replace(token, numeral) : text
      return [headed, withScenesOf(headed, number, former)]
    }
    const kind = numeral.length * 10 + String(former).length
    if (!seen.has(kind)) seen.set(kind, candidates().some(hasLength))
    return seen.get(kind) && candidates().some(isIt)
  })
}

/** What the author has renamed: each name with those that it had before, the latest last. */
export type Renamed = readonly (readonly [name: string, ...former: string[]])[]

const WORD_EDGE = '(?<![a-zA-Z](?=[a-zA-Z]))'
/** Sam does not begin in the middle of a word of letters, nor end there as in Same. */
export const patternOfNames = (names: Iterable<string>) =>
  new RegExp(`${WORD_EDGE}(?:${anyOf(names) || '$^'})${WORD_EDGE}`, 'g')

/** Puts the present names in the place of former ones, also where a script in English has them in capitals. */
export const renamer = cachedFor((renamed: Renamed) => {
  const pairs = renamed.flatMap(([name, ...former]) => [name, ...former].map((one) => [one, name] as const))
  const inCapitals = pairs.map(([one, name]) => [one.toUpperCase(), name.toUpperCase()] as const)
  const names = new Map([...inCapitals, ...pairs])
  const former = patternOfNames([...names.keys()].filter(({ length }) => length > 1))
  return (text: string) => text.replace(former, (name) => names.get(name) ?? name)
})

const MOST_TRIES = 64

/** By each name that a text may call somebody, all of them. Who undoes a rewriting has a former one again. */
const namesInTexts = cachedFor((renamed: Renamed) => {
  const people = renamed.map((one) => one.map(wordsToCompare)).filter(([name = '']) => name.length > 1)
  const former = people.flatMap((names) =>
    names
      .slice(1)
      .filter(({ length }) => length > 1)
      .map((name) => [name, [...names.filter((one) => one !== name), name]] as const),
  )
  return new Map<string, readonly string[]>([...former, ...people.map((names) => [names[0] ?? '', names] as const)])
})

const patternOf = cachedFor((names: ReadonlyMap<string, unknown>) => new RegExp(`(${anyOf(names.keys())})`))

/** A mark can't be made anew of a text that is gone. Each name that the present one may have had there is tried. */
function fitsFormerNames(mark: string, text: string, renamed: Renamed): boolean {
  const namesOf = namesInTexts(renamed)
  if (namesOf.size === 0) return false
  // Every second piece is a name.
  const pieces = storyOf(text).split(patternOf(namesOf))
  const named = [...new Set(pieces.filter((_, at) => at % 2 === 1))]
  const calls = named.reduce<Map<string, string>[]>(
    (told, name) => {
      const names = namesOf.get(name) ?? []
      // Of many, the last ones were renamed together, or not at all.
      const tried = told.length * names.length > MOST_TRIES ? names.slice(-1) : names
      return tried.flatMap((one) => told.map((called) => new Map([...called, [name, one]])))
    },
    [new Map()],
  )
  const length = lengthInMark(mark as SourceMark)
  return calls.some((called) => {
    const then = pieces.map((piece, at) => (at % 2 === 1 ? called.get(piece) : undefined) ?? piece)
    return then.reduce((sum, piece) => sum + piece.length, 0) === length && markOfStory(then.join('')) === mark
  })
}

/**
 * Whether something is of the plain text as it is. Nobody pays for a guess: what has no mark counts as of today. Whoever
 * hands in what was `renamed` doesn't mind other names.
 */
export const isOfText = (mark: SourceMark, text: string, renamed: Renamed = []): boolean =>
  !mark ||
  (mark.startsWith(PREFIX)
    ? mark === sourceMarkOf(text) || fitsFormerNames(mark, text, renamed)
    : fitsEarlierMark(mark, text))

// Who tells a first-person text. A wrong name would be worse than none, so it is given only where one person can be meant.
import { shortNamesOf } from '@shared/characters/short-names'
import { toSimplified } from '@shared/text/script'
import { anyOf } from '@shared/text/search'
import { episodeAssetNames } from './name-index'
import { createPeopleReader } from './people-in'
import type { NamedAsset } from './types'

interface PossibleNarrator extends NamedAsset {
  /** The card says so. */
  isDeclared: boolean
  isLead: boolean
}

const SPEECH = /“[^”\n]*(?:”|$)|「[^」\n]*(?:」|$)|『[^』\n]*(?:』|$)|"[^"\n]*(?:"|$)/gm
/** Words without quotation marks: 她想：我不能输. */
const THOUGHT = /[想道念思说问喊][：:，,][^。！？\n]*/g
/** A script's 林晚（冷笑）：我不信. */
const SCRIPT_SPEECH = /^([^\S\n]*[^\s，。！？：:]{1,12}(?:[（(][^（()）\n]*[）)])?)[^\S\n]*[：:].*$/gm
/** 全书的“我”, but not “我”的师父. */
const DECLARED =
  /(?:第一人称|叙[述事]者)(?!的)|(?:^|[，。；、\s]|[书文说事]中?的|即|就?是|主角|主人公)[“"「『]我[”"」』](?=$|[，。；、\s（(])/
const ASIDE = /番外|视角|视点|POV/i

const NAMES_SELF = '(?:我(?:就是|是|叫|名叫)|[叫喊唤称]我)'
const CLAUSE_END = String.raw`(?=$|[\s，。！？；、,.!?;…—”」』"])`
const SAID_TO_ME = /[对向冲朝跟问叫喊催骂劝看着盯住拉推拍]了?我(?!们)/

/** In characters from one 我 to the next. Texts in the third person have some, too, in words without marks. */
const MAX_GAP = 300
const MIN_COUNT = 3
/** An interlude that somebody else tells is shorter. */
const MIN_TEXTS_OF_LEAD = 3

const narrationOf = (text: string) => text.replace(SPEECH, ' ').replace(SCRIPT_SPEECH, '$1 ').replace(THOUGHT, ' ')

export const isDeclaredNarrator = (...texts: readonly string[]) => texts.some((text) => DECLARED.test(text))

export function isToldByMe(text: string): boolean {
  const narration = narrationOf(text)
  const count = narration.split('我').length - 1
  return count >= MIN_COUNT && narration.length / count <= MAX_GAP
}

/** 我叫何秀兰, and “秀兰，你来。”他对我说. */
function isCalledSo(text: string, { name, aliases = [] }: NamedAsset): boolean {
  const names = [...episodeAssetNames({ id: '', name, aliases }), ...shortNamesOf(name)].map(toSimplified)
  const called = `(?:${anyOf(names)})${CLAUSE_END}`
  if (new RegExp(NAMES_SELF + called).test(narrationOf(text))) return true
  const addressed = new RegExp(String.raw`(?:^|[“「『"，。！？…\s])${called}`)
  return text
    .split('\n')
    .some(
      (line) => SAID_TO_ME.test(narrationOf(line)) && (line.match(SPEECH) ?? []).some((said) => addressed.test(said)),
    )
}

/** Of texts that stand together, the one at hand first; only what 我 tells counts. */
export function findNarrator<Person extends PossibleNarrator>(
  texts: readonly string[],
  cast: readonly Person[],
): Person | undefined {
  const told = texts.filter(isToldByMe).map(toSimplified)
  const peopleIn = createPeopleReader(cast)
  const selfNaming = new RegExp(String.raw`${NAMES_SELF}\S{1,8}`, 'g')
  // Whoever is spoken of like others tells nothing.
  const others = new Set(told.flatMap((text) => peopleIn(narrationOf(text).replace(selfNaming, ' '))))
  const left = cast.filter(({ id }) => !others.has(id))
  const onlyLead = cast.filter(({ isLead }) => isLead).length === 1 && told.length >= MIN_TEXTS_OF_LEAD
  const isAside = ASIDE.test(texts[0]?.slice(0, 60) ?? '')
  const [found = []] = [
    left.filter((person) => told.some((text) => isCalledSo(text, person))),
    isAside ? [] : left.filter(({ isDeclared }) => isDeclared),
    isAside || !onlyLead ? [] : left.filter(({ id, isLead }) => isLead && told.flatMap(peopleIn).includes(id)),
  ].filter(({ length }) => length > 0)
  return told.length > 0 && found.length === 1 ? found[0] : undefined
}

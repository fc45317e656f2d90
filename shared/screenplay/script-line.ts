// Lines are NFKC-normalized and simplified first, so the patterns below only need the ASCII forms of colons, commas and
// parentheses, and one form of each character.

import type { AssetKind, ScriptAssetReference, ScriptLineReading } from '@shared/episodes/types'
import { spellingOf } from '@shared/text/flexible-range'
import { toSimplified } from '@shared/text/script'
import { readSceneHeading, TRAILING_MARKS } from './scene-heading'
import { CAST_LABEL, PLACE_LABEL, parseEpisodeSpeaker, withoutAlignment } from './speaker'

const MARKDOWN_MARK = /^(?:#{1,6}\s*|[-*•]\s+)/
const ACTION_MARK = /^[△▲]/

const FIELD_LINE = new RegExp(String.raw`^(?:(${CAST_LABEL})|(${PLACE_LABEL})|道具|物品)\s*:\s*(.*)$`)
/** The slash of "n/a" separates nothing, nor does what stands in brackets: 林晚(女,26岁) is one. */
const LIST_SEPARATOR = /(?:[、,;|]|(?<!\bn)\/|\/(?!a\b))(?![^()]{0,80}\))/i
/** Blanks part Chinese names: 林晚 沈舟 are two, John Smith is one. */
const BETWEEN_NAMES = /(?<=[\p{Script=Han})])\s+(?=\p{Script=Han})(?![^()]{0,40}\))/u
/** 林晚、沈舟（齐声）：好！ and CLARA AND MIA */
const BETWEEN_SPEAKERS = /(?:[、/&]| and )(?![^()]{0,80}\))/i
/** 芮小丹收起证件、转身：走。 tells what one does. */
const MORE_THAN_A_NAME = /^(?!.*的)\p{Script=Han}{7,}/u
const NO_ENTRY = /^(?:无|暂无|不涉及|none|n\/a)?$/i
const DIALOGUE_LINE = /^([^:]{1,65}):\s*(.*)$/
const REMOTE_VOICE = /(?:电话|听筒|扬声器|对讲机)(?:里|中|那头|另一端)?(?:传来|响起)([^,。.!?]{1,40}?)的声音/

const NON_PRESENT =
  /想起|想到|回想|回忆|忆起|记起|记得|想念|思念|惦记|提到|提起|提及|谈起|谈到|说起|聊起|问起|听说|据说|传闻|想象|幻想|梦见|梦到|不在场|未出场|未出现|没有出现|不出镜|不入画/

/** True when a text talks about, remembers or imagines something instead of showing it. */
export function isNonPresent(text: string): boolean {
  return NON_PRESENT.test(toSimplified(text))
}

/** Whether somebody of the cast is called so. His name may hold any signs, also those that part others. */
type IsPerson = (name: string) => boolean

function speakerReferences(label: string, evidence: string, isPerson: IsPerson): ScriptAssetReference[] {
  const known = parseEpisodeSpeaker(label, isPerson)
  const speakers = known ? [known] : label.split(BETWEEN_NAMES).flatMap((name) => parseEpisodeSpeaker(name) ?? [])
  return speakers.map(({ name, voice }) => ({ kind: 'character', name, role: voice ? 'voice' : 'visible', evidence }))
}

function listedReferences(kind: AssetKind, list: string, evidence: string, isPerson: IsPerson): ScriptAssetReference[] {
  return list
    .split(LIST_SEPARATOR)
    .map((entry) => entry.trim().replace(/^@/, ''))
    .filter((name) => !NO_ENTRY.test(name))
    .flatMap((name) =>
      kind === 'character' ? speakerReferences(name, evidence, isPerson) : { kind, name, role: 'present', evidence },
    )
}

function readOtherLine(text: string, line: string, isPerson: IsPerson): ScriptLineReading {
  const field = FIELD_LINE.exec(text)
  if (field) {
    const [, characterLabel, sceneLabel, list = ''] = field
    const otherKind = sceneLabel ? 'scene' : 'prop'
    const named = sceneLabel ? list.replace(TRAILING_MARKS, '') : list
    return {
      references: listedReferences(characterLabel ? 'character' : otherKind, named, line, isPerson),
      body: '',
      role: 'uncertain',
    }
  }

  const isAction = ACTION_MARK.test(text)
  const [, label, speech = ''] = (!isAction && DIALOGUE_LINE.exec(text)) || []
  if (label) {
    const speakers = parseEpisodeSpeaker(label, isPerson) ? [label] : label.split(BETWEEN_SPEAKERS)
    const names = speakers.flatMap((name) => name.split(BETWEEN_NAMES))
    const areNames = names.length === 1 || !names.some((name) => MORE_THAN_A_NAME.test(name))
    const references = areNames ? speakers.flatMap((name) => speakerReferences(name, line, isPerson)) : []
    return { references, body: speech, role: 'mentioned' }
  }

  const heard = speakerReferences(REMOTE_VOICE.exec(text)?.[1] ?? '', line, isPerson)
  const references = heard.map((reference): ScriptAssetReference => ({ ...reference, role: 'voice', inferred: true }))
  if (isAction) return { references, body: text, role: 'visible' }
  return { references, body: text, role: references.length || isNonPresent(text) ? 'mentioned' : 'uncertain' }
}

function readSimplifiedLine(simplified: string, line: string, isPerson: IsPerson): ScriptLineReading {
  const text = simplified.trim().replace(MARKDOWN_MARK, '').replaceAll('**', '').trim()
  const heading = readSceneHeading(text)
  if (heading?.place) {
    const place: ScriptAssetReference = { kind: 'scene', name: heading.place, role: 'present', evidence: line }
    return { heading, references: [place], body: '', role: 'uncertain' }
  }
  const reading = readOtherLine(text, line, isPerson)
  // Nobody is called 场一.
  return heading
    ? { ...reading, heading, references: reading.references.filter(({ kind }) => kind === 'scene') }
    : reading
}

/** The explicit references of one line of a short-drama script, and what is left of it to scan for names. */
export function readScriptLine(line: string, isPerson: IsPerson = () => false): ScriptLineReading {
  const written = withoutAlignment(line.trim()).normalize('NFKC')
  const simplified = toSimplified(written)
  const reading = readSimplifiedLine(simplified, line, isPerson)
  if (simplified === written) return reading
  const spell = spellingOf(written)
  const references = reading.references.map((reference) => ({ ...reference, name: spell(reference.name) }))
  return { ...reading, references, body: spell(reading.body) }
}

/** From the surest sign of a new scene to the weakest. */
const OPENINGS: readonly ((line: string) => boolean)[] = [
  (line) => readScriptLine(line).heading?.number !== undefined,
  (line) => readScriptLine(line).heading !== undefined,
  (line) => /^[#*【\s]*[场場]\s*景\s*[:：]/.test(line),
  (line) => /^[#*【\s]*地\s*[点點]\s*[:：]/.test(line),
]

/** The lines that open the scenes of a script, in the form that it has: below a heading, 场景：客厅 only names its place. */
export function sceneOpenings<Line extends { text: string }>(lines: readonly Line[]): Line[] {
  const isOpening = OPENINGS.find((form) => lines.some(({ text }) => form(text)))
  return isOpening ? lines.filter(({ text }) => isOpening(text)) : []
}

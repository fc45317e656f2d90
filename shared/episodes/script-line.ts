// Lines are NFKC-normalized and simplified first, so the patterns below only need the ASCII forms of colons, commas and
// parentheses, and one form of each character.
import { spellingOf } from '@shared/text/flexible-range'
import { toSimplified } from '@shared/text/script'
import { CAST_LABEL, PLACE_LABEL, parseEpisodeSpeaker } from './speaker'
import type { AssetKind, ScriptAssetReference, ScriptLineReading } from './types'

const MARKDOWN_MARK = /^(?:#{1,6}\s*|[-*•]\s+)/
const ACTION_MARK = /^[△▲]/

const SCENE_NUMBER = /^\d+\s*[-—.]\s*\d+\s*[.:、]?\s*/
const OTHER_NUMBER = /^(?:第?\s*[\d一二三四五六七八九十]+\s*[场.、]|场次?\s*\d+)[\s.:、]*/
const LONG_MARK = String.raw`(?:[日夜内外]景|白天|夜晚|深夜|凌晨|清晨|早晨|上午|中午|下午|傍晚|黄昏)(?![^\s/、·,)])`
/** 日 外门广场 is at the 外门, but 日外门诊大厅 and 日内院子 are not. */
const PART_OF_HOUSE = '(?<![日夜晨昏].)(?:院(?![子长墙])|宅|门(?![口诊]))'
/** 外婆家, 夜市 and 日料店 are places, and what is to come 日后 is none. */
const SHORT_MARK = `(?:[晨昏]|日(?!料|本|式|后)|夜(?!市|店|宴|总会)|内(?!科|衣|阁|务|蒙|${PART_OF_HOUSE})|外(?!婆|公家|滩|科|卖|贸|${PART_OF_HOUSE}))`
const MARK = `(?:${LONG_MARK}|${SHORT_MARK})`
// Writers and models part them by blanks, or by a slash as in 日/内.
const SPACED_MARKS = new RegExp(String.raw`^((?:${MARK}+[\s/、·,]+)+)(.+)$`)
const ANY_MARKS = new RegExp(String.raw`^((?:${MARK}[\s/、·,]*)+)(.+)$`)
const SIDE_HEADING = /^(?:INT\.?\/EXT|INT|EXT|[内外]景)\.?\s+(.+)$/i
const TRAILING_TIME = /(?:[-—]\s*(?:DAY|NIGHT|日|夜)|\(\s*(?:DAY|NIGHT|日|夜|晨|昏)\s*\))$/i

const FIELD_LINE = new RegExp(String.raw`^(?:(${CAST_LABEL})|(${PLACE_LABEL})|道具|物品)\s*:\s*(.*)$`)
/** Behind a place: 酒店大堂 日 内, 酒店大堂（日/内）. */
const TRAILING_MARKS = new RegExp(
  String.raw`(?:(?<![\s/、·,-])(?:[\s/、·,-]+${MARK}{1,2}){1,4}|(?<!\s)\s*\((?:${MARK}[\s/、·,]*){1,4}\))$`,
)
/** 1-2 林家客厅, but neither 3-5 天过去了 nor 2-3 名黑衣人冲出来. */
const PLACE_ALONE =
  /^\d{1,3}\s*[-—]\s*\d{1,3}\s+(?!分钟|小时|岁(?!月)|个|名(?!流|人)|位(?!面)|[秒天年月日]后)([了着]?(?:[^,。.!?;:…了着]|着的){1,20})$/
/** The slash of "n/a" separates nothing, nor does what stands in brackets: 林晚(女,26岁) is one. */
const LIST_SEPARATOR = /(?:[、,;|]|(?<!\bn)\/|\/(?!a\b))(?![^()]{0,80}\))/i
/** Blanks part Chinese names: 林晚 沈舟 are two, John Smith is one. */
const BETWEEN_NAMES = /(?<=[\p{Script=Han})])\s+(?=\p{Script=Han})(?![^()]{0,40}\))/u
/** 林晚、沈舟（齐声）：好！ */
const BETWEEN_SPEAKERS = /[、/&](?![^()]{0,80}\))/
const NO_ENTRY = /^(?:无|暂无|不涉及|none|n\/a)?$/i
const DIALOGUE_LINE = /^([^:]{1,65}):\s*(.*)$/
const REMOTE_VOICE = /(?:电话|听筒|扬声器|对讲机)(?:里|中|那头|另一端)?(?:传来|响起)([^,。.!?]{1,40}?)的声音/

const NON_PRESENT =
  /想起|想到|回想|回忆|忆起|记起|记得|想念|思念|惦记|提到|提起|提及|谈起|谈到|说起|聊起|问起|听说|据说|传闻|想象|幻想|梦见|梦到|不在场|未出场|未出现|没有出现|不出镜|不入画/

/** True when a text talks about, remembers or imagines something instead of showing it. */
export function isNonPresent(text: string): boolean {
  return NON_PRESENT.test(toSimplified(text))
}

const tellsTimeAndSide = (marks: string) => /[日夜晨昏晚午天]/.test(marks) && /[内外]/.test(marks)

/** Of 日 外 街道, 街道 日 外 or 外景 街道. Without a number one mark alone may be a word of the story. */
function placeBesideMarks(text: string, isNumbered: boolean): string | undefined {
  // Once time and side are both given and a blank follows, the place has begun, even if it is 夜总会 or 外滩.
  const [, lead = '', place] = SPACED_MARKS.exec(text) ?? []
  if (tellsTimeAndSide(lead)) return place
  const trail = /[:△▲]/.test(text) ? null : TRAILING_MARKS.exec(text)
  if (trail && (isNumbered || tellsTimeAndSide(lead + trail[0]))) return text.slice(lead.length, trail.index)
  if (!isNumbered) return SIDE_HEADING.exec(text)?.[1]
  // 晨光中学 and 夜郎国 begin with a mark that belongs to them.
  const [, marks = '', rest] = ANY_MARKS.exec(text) ?? []
  if (!marks || /[\s/、·,]$/.test(marks) || tellsTimeAndSide(marks)) return rest
  return place ?? text
}

function headingPlace(text: string): string | undefined {
  const number = SCENE_NUMBER.exec(text)?.[0]
  const rest = number ? text.slice(number.length) : text.replace(OTHER_NUMBER, '')
  const place = placeBesideMarks(rest, number !== undefined) ?? PLACE_ALONE.exec(text)?.[1]
  return place?.replace(TRAILING_TIME, '').trim()
}

function speakerReferences(label: string, evidence: string): ScriptAssetReference[] {
  return label.split(BETWEEN_NAMES).flatMap((name) => {
    const speaker = parseEpisodeSpeaker(name)
    return speaker ? { kind: 'character', name: speaker.name, role: speaker.voice ? 'voice' : 'visible', evidence } : []
  })
}

function listedReferences(kind: AssetKind, list: string, evidence: string): ScriptAssetReference[] {
  return list
    .split(LIST_SEPARATOR)
    .map((entry) => entry.trim().replace(/^@/, ''))
    .filter((name) => !NO_ENTRY.test(name))
    .flatMap((name) =>
      kind === 'character' ? speakerReferences(name, evidence) : { kind, name, role: 'present', evidence },
    )
}

function readSimplifiedLine(simplified: string, line: string): ScriptLineReading {
  const text = simplified.trim().replace(MARKDOWN_MARK, '').replaceAll('**', '').trim()

  const place = headingPlace(text)
  if (place !== undefined) {
    return {
      references: [{ kind: 'scene', name: place, role: 'present', evidence: line }],
      body: '',
      role: 'uncertain',
    }
  }

  const field = FIELD_LINE.exec(text)
  if (field) {
    const [, characterLabel, sceneLabel, list = ''] = field
    const otherKind = sceneLabel ? 'scene' : 'prop'
    const named = sceneLabel ? list.replace(TRAILING_MARKS, '') : list
    return {
      references: listedReferences(characterLabel ? 'character' : otherKind, named, line),
      body: '',
      role: 'uncertain',
    }
  }

  const isAction = ACTION_MARK.test(text)
  const [, label, speech = ''] = (!isAction && DIALOGUE_LINE.exec(text)) || []
  if (label) {
    const references = label.split(BETWEEN_SPEAKERS).flatMap((name) => speakerReferences(name, line))
    return { references, body: speech, role: 'mentioned' }
  }

  const heard = speakerReferences(REMOTE_VOICE.exec(text)?.[1] ?? '', line)
  const references = heard.map((reference): ScriptAssetReference => ({ ...reference, role: 'voice', inferred: true }))
  if (isAction) return { references, body: text, role: 'visible' }
  return { references, body: text, role: references.length || isNonPresent(text) ? 'mentioned' : 'uncertain' }
}

/** The explicit references of one line of a short-drama script, and what is left of it to scan for names. */
export function readScriptLine(line: string): ScriptLineReading {
  const written = line.normalize('NFKC')
  const simplified = toSimplified(written)
  const reading = readSimplifiedLine(simplified, line)
  if (simplified === written) return reading
  const spell = spellingOf(written)
  const references = reading.references.map((reference) => ({ ...reference, name: spell(reference.name) }))
  return { ...reading, references, body: spell(reading.body) }
}

// The names of characters, scenes and props that a unit's text declares.

import type { AssetKind } from '@shared/episodes/types'
import { TRAILING_MARKS } from '@shared/screenplay/scene-heading'
import { isNoCharacter } from '@shared/screenplay/speaker'
import { withoutWhitespace } from '@shared/text/plain-text'
import { toSimplified } from '@shared/text/script'
import { extractBracketSection } from './readers'
import type { ScriptSplitAssetMention } from './types'

const MAX_NAME_LENGTH = 80
const CONFIDENCE = { 'explicit-at': 1, 'typed-field': 0.98, 'fixed-dialogue': 0.96, 'exact-name': 0.9 }

const EXPLICIT_NAME = /@([^\s，,、；;|/：:]{1,80})/g
/** The slash of "n/a" separates nothing, nor does what stands in the brackets of a name: 林晚（黑裙，湿发） is one. */
const NAME_SEPARATOR =
  /(?:[、，,；;|]|(?<!\bn)\/|\/(?!a\b)|\s(?=@))(?!(?<=[^\s、，,；;|/]\s*[（(][^（()）]{0,80})[^（()）]{0,80}[)）])/i
const NO_NAME = /^(?:无(?:人物|角色|场景|道具)?|暂无|不涉及|none|n\/?a)$/i
const SPEAKER = /^([\p{Script=Han}a-z][\p{Script=Han}a-z\d·•・‧._-]{0,39})\s*[：:]/iu

const typedField = (labels: string) =>
  new RegExp(
    String.raw`(?:^(?:[-*+][ \t]+)?|[；;][ \t]*)(?:\*\*)?` +
      String.raw`(?:(?:${labels})(?:\*\*)?[ \t]*[：:]|【(?:${labels})】(?:\*\*)?[：:]?)(?:\*\*)?([^；;\n]*)`,
    'gm',
  )
const TYPED_FIELDS: [AssetKind, RegExp][] = [
  ['character', typedField('(?:出场|登场)?(?:角色|人物)')],
  ['scene', typedField('场景|地点')],
  ['prop', typedField('道具|物品')],
]

/** Two names mean the same exactly when these keys are equal. */
export function comparableAssetName(name: string): string {
  return toSimplified(withoutWhitespace(name.normalize('NFKC')).toLowerCase())
}

export function mentionKey({ kind, rawName }: Pick<ScriptSplitAssetMention, 'kind' | 'rawName'>): string {
  return `${kind ?? ''}:${comparableAssetName(rawName)}`
}

export function mentionOf(
  rawName: string,
  evidence: ScriptSplitAssetMention['evidence'],
  kind?: AssetKind,
): ScriptSplitAssetMention {
  return { rawName, ...(kind && { kind }), evidence, confidence: CONFIDENCE[evidence] }
}

export function tokenizeTypedNames(value: string): string[] {
  return value
    .replace(/@\s+/g, '@')
    .split(NAME_SEPARATOR)
    .map((piece) =>
      piece
        .trim()
        .replace(/^@|(?<!。)。+$/g, '')
        .replace(/(?<=.)【([^【】]+)】$/, '（$1）'),
    )
    .filter((name) => name && name.length <= MAX_NAME_LENGTH && !NO_NAME.test(name))
}

/** Of equal mentions the most certain one stays, in the place of the first. */
function uniqueMentions(mentions: readonly ScriptSplitAssetMention[]): ScriptSplitAssetMention[] {
  const byKey = new Map<string, ScriptSplitAssetMention>()
  for (const mention of mentions) {
    const key = mentionKey(mention)
    if (mention.confidence > (byKey.get(key)?.confidence ?? 0)) byKey.set(key, mention)
  }
  return [...byKey.values()]
}

const COLUMNS =
  '人物|角色|场景|地点|道具|物品|名称|画面|镜头|时间|动作|台词|内容|说明|描述|服装|造型|形象|外型|状态|位置|站位|用途|作用|情绪|表情|备注'
/** | 人物 | 林晚 | is a field, too, but | 场景 | 画面 | the head of a table. */
const ROW_OF_TWO = new RegExp(
  String.raw`^[ \t]*\|[ \t]*([^|\n]+?)[ \t]*\|(?![ \t]*(?:${COLUMNS})[ \t]*\|)[ \t]*([^|\n]+?)[ \t]*\|[ \t]*$`,
  'gm',
)

/** 林家客厅 日 内 is the 林家客厅. */
const withoutTimeAndSide = (place: string) =>
  place.replace(TRAILING_MARKS, (marks) => (/^[\s(]/.test(marks) ? '' : marks))

const withRowsAsFields = (text: string) => text.replace(ROW_OF_TWO, '$1：$2')

/** Whom each field lists side by side. */
export const castLists = (text: string): string[][] =>
  [...withRowsAsFields(text).matchAll(TYPED_FIELDS[0]![1])].map(([, value = '']) => tokenizeTypedNames(value))

function typedMentions(text: string): ScriptSplitAssetMention[] {
  const fields = withRowsAsFields(text)
  return TYPED_FIELDS.flatMap(([kind, field]) =>
    [...fields.matchAll(field)]
      .flatMap(([, value = '']) =>
        kind === 'scene'
          ? tokenizeTypedNames(withoutTimeAndSide(value.trim())).map(withoutTimeAndSide)
          : tokenizeTypedNames(value),
      )
      .map((name) => mentionOf(name, 'typed-field', kind)),
  )
}

function speakerMentions(text: string): ScriptSplitAssetMention[] {
  return extractBracketSection(text, '固定台词', ['分镜', '禁止项'])
    .split('\n')
    .flatMap((line) => SPEAKER.exec(line.trim())?.[1] ?? [])
    .filter((speaker) => !isNoCharacter(speaker))
    .map((speaker) => mentionOf(speaker, 'fixed-dialogue', 'character'))
}

/** Those that are written as @林晚. */
export const explicitNames = (text: string) => [...text.matchAll(EXPLICIT_NAME)].map(([, name = '']) => name)

export function extractAssetMentions(text: string): ScriptSplitAssetMention[] {
  const withKind = [...typedMentions(text), ...speakerMentions(text)]
  const kinds = new Map(withKind.map(({ rawName, kind }) => [comparableAssetName(rawName), kind]))
  const explicit = explicitNames(text).map((name) =>
    mentionOf(name, 'explicit-at', kinds.get(comparableAssetName(name))),
  )
  return uniqueMentions([...explicit, ...withKind])
}

/** The names behind the codes of "指代：C1=林晚，C2=周屿", by lower-case code. */
export function readRoleCodes(text: string): Map<string, string> {
  const entries = (text.match(/^[ \t]*指代[：:].*/gm) ?? []).flatMap((line) => [
    ...line.matchAll(/\b(C\d+)[ \t]*=[ \t]*([^，,；;、]+)/gi),
  ])
  return new Map(entries.map(([, code = '', name = '']) => [code.toLowerCase(), name.trim()]))
}

/** The code that a name such as "C2" or "C2 周屿" begins with, in lower case; else empty. */
export function roleCodeOf(name: string): string {
  return /^C\d+(?=\s|$)/i.exec(name)?.[0].toLowerCase() ?? ''
}

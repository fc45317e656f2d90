// Characters, organizations and their ties, as every prompt shows them.

import { MAX_TOLD_CHARACTERS } from '@shared/ai/context-budget'
import { field, optionalField, textOf } from '@shared/ai/prompt-layout'
import { isFormTag } from '@shared/characters/form'
import { datedCharacterAge } from '@shared/characters/labels'
import { formatCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { asList, isRecord, recordList, type UnknownRecord } from '@shared/values'

/** A card tells whom she marries in the end, whichever chapter is written or planned from it. */
export const LATER_CHANGES_RULE =
  '资料里的关系、伤残、外型和生死可能是后来的样子：前文写的不是这样，就照前文，那些变化还没有发生。'

/** It tells who the murderer is, too. */
export const UNTOLD_TRUTHS_RULE = `角色资料写的是作者知道的全部：正文还没有揭示的身份和真相（谁是凶手、谁在卧底），不到大纲安排揭示的那一刻不得说破，也不在内心独白和神态里漏底；在那以前，他照别人眼中的样子说话行事。${LATER_CHANGES_RULE}`

/** Each word counts only as a statement of its own: neither 怕冷 nor 被继母压迫长大 makes anybody threaten. */
const VOICE_HINTS: readonly [RegExp, string][] = [
  [/^(?:反派|阻碍|压迫|掌控|强势|傲慢|狠|冷)$/, '句子短、压迫感强，少解释，多命令和威胁'],
  [/^(?:主角|女主|男主|成长|逆袭|自救|清醒|坚韧)$/, '目标明确，先接住眼前的压力，再亮出自己的选择'],
  [/^(?:母亲|父亲|家人|亲情|伦理|长辈)$/, '话里带着亲情债、责任账或照顾的义务'],
  [/^(?:甜宠|恋人|未婚|夫妻|暧昧|偏爱)$/, '用试探、边界和称呼的变化体现拉扯'],
  [/^(?:悬疑|[刑民]?警察?|侦探?|查案|律师|医生|职场)$/, '讲事实、证据、时限和专业判断'],
  [/^(?:喜剧|搞笑|嘴贫|反差)$/, '反应快，常有轻巧的打断和反差式吐槽'],
]
const STATEMENT_START = /^(?:(?:性格|性子|为人|身份|职业)[是：:]?|是个?|很|十分|职场(?=.))/

const SPEECH_FIELDS = [
  'voiceProfile',
  'dialogueStyle',
  'speakingStyle',
  'languageFeatures',
  'catchphrase',
  'performanceHint',
  'relationSpeechBoundaries',
]

export function inferCharacterVoice(description: string, tags: string): string {
  const statements = `${description} ${tags}`
    .split(/[\s，。、；,;]+/)
    .map((statement) => statement.replace(STATEMENT_START, ''))
  return VOICE_HINTS.filter(([words]) => statements.some((statement) => words.test(statement)))
    .slice(0, 2)
    .map(([, hint]) => hint)
    .join('；')
}

export function formatTags(tags: unknown): string {
  return asList(tags)
    .map((tag) => textOf(isRecord(tag) ? tag.label : tag))
    .filter((label) => label && !isFormTag(label))
    .join('、')
}

function voiceOf(character: UnknownRecord, tags: string): string {
  const stated = [
    formatCharacterVoiceProfile(character.defaultVoiceProfile),
    ...SPEECH_FIELDS.map((key) => character[key]),
  ]
    .map(textOf)
    .filter(Boolean)
  if (stated.length > 0) return stated.join('；')
  const inferred = inferCharacterVoice(textOf(character.description), tags)
  return inferred && `未显式填写，保守推断为${inferred}`
}

/** Until he was named, somebody may have been 黑衣人 or 少年, as others are, and as he still is to those who don't know him. */
const formerNameNote = (former: string, name: string) =>
  `曾用名：${former}（别处用作此人姓名的，一律改写为“${name}”；只是泛称，或剧情有意隐去身份的，照旧）`

const formerNamesOf = (character: UnknownRecord) => asList(character.formerNames).map(textOf).filter(Boolean)

/** Of those whom a plan still calls by a former name, for a request without their cards. */
export const formerNameNotes = (plan: string, characters: unknown): string =>
  recordList(characters)
    .flatMap((character) => {
      const former = formerNamesOf(character).filter((called) => plan.includes(called))
      const name = textOf(character.name)
      return former.length > 0 ? `${name}的${formerNameNote(former.join('、'), name)}` : []
    })
    .join('\n')

function formatCharacter(character: UnknownRecord): string {
  const tags = formatTags(character.tags)
  const former = formerNamesOf(character).join('、')
  return [
    field('姓名', character.name),
    former && formerNameNote(former, textOf(character.name)),
    field('功能位', textOf(character.role), '未标注'),
    field('人设', textOf(character.description), '未填写'),
    optionalField('当前年龄', datedCharacterAge(character)),
    optionalField('标签', tags),
    optionalField('外型', character.appearanceDescription),
    optionalField('声线', voiceOf(character, tags)),
  ]
    .filter(Boolean)
    .join('；')
}

function nameIn(records: unknown, id: unknown): string {
  return textOf(recordList(records).find((record) => record.id === id)?.name) || textOf(id)
}

export function formatCharacters(characters: unknown): string {
  return recordList(characters).slice(0, MAX_TOLD_CHARACTERS).map(formatCharacter).join('\n')
}

const lineHead = (name: unknown, kind: unknown) => [name, kind].map(textOf).filter(Boolean).join(' / ')

export function formatOrganizations(organizations: unknown): string {
  return recordList(organizations)
    .slice(0, 6)
    .map(({ name, type, description, motto }) => {
      const creed = textOf(motto) && `（信条：${textOf(motto)}）`
      return `${lineHead(name, type)}：${textOf(description)}${creed}`
    })
    .join('\n')
}

export function formatCharacterRelationships(relationships: unknown, characters: unknown): string {
  return recordList(relationships)
    .filter(({ type, description }) => textOf(type) || textOf(description))
    .slice(0, 8)
    .map(({ fromCharacterName, fromCharacterId, toCharacterName, toCharacterId, type, description, intensity }) => {
      const from = textOf(fromCharacterName) || nameIn(characters, fromCharacterId)
      const pair = `${from} -> ${textOf(toCharacterName) || nameIn(characters, toCharacterId)}`
      return `${lineHead(pair, type)}：${textOf(description)}（强度 ${textOf(intensity)}）`
    })
    .join('\n')
}

export function formatOrganizationMemberships(
  memberships: unknown,
  organizations: unknown,
  characters: unknown,
): string {
  return recordList(memberships)
    .slice(0, 8)
    .map(({ characterId, organizationId, role, notes }) => {
      const member = `${nameIn(characters, characterId)} 属于 ${nameIn(organizations, organizationId)}`
      return [member, field('身份', role), optionalField('备注', textOf(notes))].filter(Boolean).join(' / ')
    })
    .join('\n')
}

import { toSimplified } from '@shared/text/script'
import { UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'

interface EpisodeSpeaker {
  name: string
  /** Heard but not seen. */
  voice: boolean
}

const MAX_NAME_LENGTH = 40

/** Pattern sources of the labels before a list of people and before a place: 登场人物, 场景一, 场景1-2. */
export const CAST_LABEL = '(?:出场|登场|本[集场])?(?:人物|角色)|[出登]场'
export const PLACE_LABEL = String.raw`场景\s*(?:\d+(?:\s*[-—–]\s*\d+)?|[一二三四五六七八九十]+)?|地点|[内外]景`

const FIELD_LABEL = new RegExp(
  `^(?:${CAST_LABEL}|主要(?:人物|角色)|${PLACE_LABEL}|场次?\\s*\\d*|时间|道具|物品|服装|标题|集名|(?:本集|剧情|故事)?(?:梗概|简介|看点|悬念)|片[头尾]|环境|场景描述|时间地点|集纲|(?:本集|集尾|结尾|开[场篇])?钩子|付费点|(?:付费)?卡点|爽点(?:设计)?|核心冲突|人物小传|反转|备注|注意?|说明|机位[\\d一二三四五六七八九十]*|景别|运镜|转场|切[至到]|淡[入出]|叠化|总?时长|天气|气氛|氛围|情绪(?:曲线)?|群演|服化道|环境音|音乐|配乐|BGM|SFX|(?:下集)?预告|本集完|全剧[完终]|https?)$`,
  'i',
)
/** SMASH CUT TO:, FADE OUT. and TITLE CARD: */
const ENGLISH_LABEL =
  /^(?:(?:[a-z]+ )?(?:cut|dissolve|fade|wipe)(?: (?:to|in|out|back|up|from)\b.*)?|(?:end of )?(?:act|chapter|episode|scene|teaser|cold open|montage|flashback)(?: [a-z\d]+)?|(?:the )?end|(?:title|text|super|caption|insert|intercut|on screen)(?: (?:card|on|over|with)\b.*)?|continued|cast|characters|props|location|setting|time|logline|synopsis)\.?$/i
/** What is filmed, and how: 画面, 字幕, 镜头推近, 空镜, 画面一转, 林晚特写. Who is 镜头外的男人 speaks. */
export const FILMED_LABEL =
  /^(?:画面|动作|(?:结尾|画面)?定格|蒙太奇|闪回(?:结束)?|(?:黑[屏场]|屏幕|手机)?(?:字幕|短信)(?:内容)?|[标招]牌|告示牌?|报纸(?:标题|头条)?|黑[屏场]|微信|弹幕|邮件|(?:手机|电脑|电视)?屏幕|特效|音效|镜头(?![外前后里中](?![移推拉退摇景]))[\d\p{Script=Han}]{0,8}|画面[一切转渐]\p{Script=Han}{1,8}|[空慢]镜头?|慢动作|(?:大?[近中远全]|[日夜])景|\p{Script=Han}{0,4}特写(?:镜头)?)$/u
/** Before words that are read and not said: 纸条上写着. In an action they are a part of it. */
const WRITING_LABEL = /^(?![△▲]).*(?:写着|刻着|印着|显示|指向)$/
/** 第3场 夜 and 第一场, but not 第二幕僚. */
const NUMBERED_UNIT = new RegExp(
  String.raw`^(?:第?\s*\d+(?:-\d+)?\s*[集场镜]|第\s*${UNIT_NUMBER_TOKEN_PATTERN}\s*[集场镜章幕][戏景头]?(?!\p{L}))`,
  'u',
)
const NO_CHARACTER =
  /^(?:无台词|旁白|画外音|内心(?:独白|旁白)?|独白|心声|[男女]|V\.?O\.?|O\.?S\.?|(?:广播|电视机?|收音机|手机|座机|电话|听筒|扬声器|对讲机|录音机?|导航)(?:[里中声音]|那头|另一端)?)$/i
/** How somebody speaks, behind his name: 林晚 怒道. */
const MANNER =
  /(?:^|\s+)(?:[怒笑哭喝喊骂问答叹嗔斥吼嚷劝惊急说]道|(?:[低高大轻沉厉柔冷]声|[冷苦微大狂]笑着?)(?:[说问喊喝骂]?道|说)?)$/
const NAME = /^\p{L}[\p{L}\p{N}·•・‧._-]*(?: [\p{L}\p{N}·•・‧._-]+){0,3}$/u

// States in parentheses, then OS or VO. The mark must not continue a Latin word, or Carlos would lose his ending.
const STATES = String.raw`(?:\s*\([^()]*\))*`
const VOICE_MARK = String.raw`(?<![a-z])(?:O\.?S|V\.?O)(?![a-z])\.?`
// It never begins within a row of blanks or states, and trying it there takes minutes in an endless one.
const voiceExtension = new RegExp(String.raw`(?<!\s|\([^()]*\))${STATES}(?:\s*${VOICE_MARK}${STATES})?$`, 'i')
const voiceMarker = new RegExp(`${VOICE_MARK}|画外|旁白|内心|心声|独白|电话[里中音]|语音|广播`, 'i')

/** 林晚内心独白, 林晚画外音 and 沈舟的声音. */
const VOICE_WORDS = /(?<=.)的?(?:内心(?:独白|旁白|活动)?|画外音?|心声|独白|旁白|(?<=的)声音)$/
/** 3号 plays in a game, and 3号楼 is a house. */
const NUMBERED_PLAYER = /^\d{1,3}号(?:玩家|选手|嘉宾)?$/
export const isNumberedPlayer = (name: string): boolean => NUMBERED_PLAYER.test(toSimplified(name))

const SET_APART = /^(\p{Script=Han})(?:\u3000+|[ \u00a0]{2,})(\p{Script=Han})(?=\s*(?:[:：(（]|$))/u

/** A line, or what stands before its colon. Scripts set 人　物 and 林　晚 apart, to align them with longer ones. */
export const withoutAlignment = (line: string): string => line.replace(SET_APART, '$1$2')

/** Words before a colon that head a field or a numbered unit of a script, and never name a speaker. */
export function isScriptFieldLabel(label: string): boolean {
  const simplified = toSimplified(withoutAlignment(label))
  return [FIELD_LABEL, ENGLISH_LABEL, FILMED_LABEL, WRITING_LABEL, NUMBERED_UNIT].some((form) => form.test(simplified))
}

/** Speaks, but is no one: 旁白, 广播, 电话里. */
export const isNoCharacter = (speaker: string): boolean => NO_CHARACTER.test(toSimplified(speaker))

/** Grandma Rose, Mrs. O’Brien and GUARD #2. In "Clara says" she is told of. */
export const LATIN_NAME =
  /^(?=\p{Lu})(?:(?:\p{Lu}[\p{Script=Latin}\p{N}.'’-]*|#?\p{N}+|of|the|de|la|van|von)(?: (?=\S)|$)){1,5}$/u

const isPlainName = (name: string) => [NAME, LATIN_NAME].some((form) => form.test(name)) || isNumberedPlayer(name)

/**
 * ？？？, 007, 「影子」 and O’Brien speak, and 林晚、沈舟 do so together. A sentence names nobody, nor does what goes on behind
 * the colon, as in 《灯船：归来》.
 */
const ANY_NAME = /^(?!.*[\p{L}\p{N}][,。;!?])(?!.*[“「『《【[{<][^”」』》】\]}>]*$)[^\s()"]{1,20}$/u

/** For a line of which is known that it is speech if it has a speaker. */
export const mayBeName = (name: string): boolean => isPlainName(name) || ANY_NAME.test(name)

/** Reads 林晚, @苏然 or 林晚（冷笑）OS; nothing when the label names no character. Who knows the cast can say who is one. */
export function parseEpisodeSpeaker(label: string, isName = isPlainName): EpisodeSpeaker | undefined {
  const raw = withoutAlignment(label.trim()).normalize('NFKC').replace(/^@/, '')
  const annotation = voiceExtension.exec(raw)?.[0] ?? ''
  const before = raw.slice(0, raw.length - annotation.length)
  const isAnnotated = /[\s()]/.test(annotation) || /\p{Script=Han}/u.test(before)
  const written = (isAnnotated ? before : raw).trim()
  if (written.length > MAX_NAME_LENGTH) return undefined
  const spoken = written.replace(MANNER, '')
  const name = isNoCharacter(spoken) ? spoken : spoken.replace(VOICE_WORDS, '')
  if (!isName(name) || isScriptFieldLabel(name) || isNoCharacter(name)) return undefined
  return { name, voice: name !== spoken || (isAnnotated && voiceMarker.test(toSimplified(annotation))) }
}

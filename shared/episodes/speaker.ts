import { toSimplified } from '@shared/text/script'

export interface EpisodeSpeaker {
  name: string
  /** Heard but not seen. */
  voice: boolean
}

const MAX_NAME_LENGTH = 40

const FIELD_LABEL =
  /^(?:(?:出场|主要)?(?:人物|角色)|场景|场次|地点|时间|道具|物品|服装|标题|集名|梗概|集纲|钩子|备注|注|说明|画面|动作|镜头\d*|景别|机位|运镜|转场|闪回|特写|时长|字幕|特效|音效|环境音|音乐|配乐|BGM|SFX|https?)$/i
const NO_CHARACTER = /^(?:无台词|旁白|画外音|V\.?O\.?|O\.?S\.?|第\d+[集场镜章])$/i
const NAME = /^\p{L}[\p{L}\p{N}·•._-]*(?: [\p{L}\p{N}·•._-]+){0,3}$/u

// States in parentheses, then OS or VO. The mark must not continue a Latin word, or Carlos would lose his ending.
const STATES = String.raw`(?:\s*\([^()]*\))*`
const VOICE_MARK = String.raw`(?<![a-z])(?:O\.?S|V\.?O)(?![a-z])\.?`
// It never begins within a row of blanks or states, and trying it there takes minutes in an endless one.
const voiceExtension = new RegExp(String.raw`(?<!\s|\([^()]*\))${STATES}(?:\s*${VOICE_MARK}${STATES})?$`, 'i')
const voiceMarker = new RegExp(`${VOICE_MARK}|画外|旁白|内心|心声|独白|电话[里中音]|语音|广播`, 'i')

/** A word before a colon that heads a field of a script and never names a speaker. */
export function isScriptFieldLabel(label: string): boolean {
  return FIELD_LABEL.test(toSimplified(label))
}

/** Reads 林晚, @苏然 or 林晚（冷笑）OS; nothing when the label names no character. */
export function parseEpisodeSpeaker(label: string): EpisodeSpeaker | undefined {
  const raw = label.normalize('NFKC').trim().replace(/^@/, '')
  const annotation = voiceExtension.exec(raw)?.[0] ?? ''
  const before = raw.slice(0, raw.length - annotation.length)
  const isAnnotated = /[\s()]/.test(annotation) || /\p{Script=Han}/u.test(before)
  const name = (isAnnotated ? before : raw).trim()
  if (
    name.length > MAX_NAME_LENGTH ||
    !NAME.test(name) ||
    isScriptFieldLabel(name) ||
    NO_CHARACTER.test(toSimplified(name))
  ) {
    return undefined
  }
  return { name, voice: isAnnotated && voiceMarker.test(toSimplified(annotation)) }
}

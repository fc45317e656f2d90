/*
 * Builds one catalog of emotions from two lists: the deep ones bring a written directive, the
 * extended ones just a label. An entry's id comes from its list and position, its category from
 * the words in its label. Analyses are checked against the catalog by looking up these ids.
 */
import { DEEP_EMOTIONS } from './deep-emotions'

/** Stored analyses name emotions by id. Change this when an id comes to mean something else. */
export const STORYBOARD_EMOTION_CATALOG_VERSION = '1'

/**
 * Position makes the id: 笑骂 is the eleventh label and so brisa-extended-011. Inserting, removing
 * or moving a label shifts the ids behind it, and stored analyses would then point at other
 * emotions. Blanks separate labels, so a label cannot contain one.
 */
const EXTENDED_LABELS = [
  '妩媚含情 娇俏可爱 撒娇耍赖 欲拒还迎 含羞带怯 深情不舍 宠溺纵容 吃醋拈酸 依恋挽留 口是心非',
  '笑骂 佯怒 嗔怪 嫌弃打趣 逗弄顽皮 打闹玩笑 得意洋洋 假装严肃 娇嗔跺脚 笑里藏刀',
  '失望先亮后暗 心凉 疲惫 认命 隐忍 体面收场 欲言又止 假装洒脱 失望的温柔 沉默后的开口',
  '委屈哽着 强忍泪水 红了眼眶 默默垂泪 抽噎 自嘲苦笑 怅然若失 触景伤情 孤独 怀念',
  '心如死灰 麻木 空洞 万念俱灰 哀莫大于心死 灵魂出窍般 冷透 耗尽 灰烬里的平静 无波无澜',
  '崩溃 歇斯底里 哭喊 发抖的怒 泣不成声 失控 边笑边哭 绝望嘶吼 崩溃后的瘫软 哭到干呕',
  '愤怒短狠 冷怒 咬牙切齿 拂袖而去 指着鼻子骂 怒极反笑 居高临下 压着的火 爆发前的平静 甩门式',
  '冷淡 厌烦 公事公办 轻视 敷衍 戒备 疏远 无视 拒之千里 疲惫的冷漠',
  '又爱又恨 嘴硬心软 笑着流泪 不舍的决绝 嫉妒 试探 卑微 骄傲的脆弱 报复的快感 放下',
  '醉态 病弱 梦魇般 恍惚 疯癫 梦游般 惊弓之鸟 久别重逢的酸 诀别 释然',
].flatMap((row) => row.split(' '))

/** The first that matches wins. */
const CATEGORY_RULES = [
  [/怒|愤|火|骂|刀/, '愤怒/对抗'],
  [/笑|喜|宠|娇|含情|爱/, '喜悦/亲密'],
  [/哭|泪|悲|委屈|孤独|失望|心凉|绝望|哀|诀别/, '悲伤/失望'],
  [/惊|恐|梦魇|战栗|惶|戒备/, '惊恐/警觉'],
  [/冷|无视|轻视|厌烦|敷衍|疏远|死灰|麻木|空洞/, '冷漠/疏离'],
] as const
/**
 * For labels that match no rule, such as 认命.
 */
const MIXED_CATEGORY = '复杂/复合'

interface StoryboardEmotionEntry {
  id: string
  label: string
  category: (typeof CATEGORY_RULES)[number][1] | typeof MIXED_CATEGORY
  aliases: readonly string[]
  /** Empty for an extended entry. */
  detailedDirective: string
  fiveTrackCue: Record<'gaze' | 'breath' | 'shoulders' | 'body' | 'voice', string>
  source: 'fusion-50' | 'classified-100'
  supportsDetailedAnatomy: boolean
}

/**
 * The order of the rules settles labels that fit several: 笑骂 holds both 笑 and 骂, and the rule with
 * 骂 comes first, so it is filed under 愤怒/对抗.
 */
function entry(group: 'deep' | 'extended', index: number, label: string, directive = ''): StoryboardEmotionEntry {
  return {
    id: `brisa-${group}-${String(index + 1).padStart(3, '0')}`,
    label,
    category: CATEGORY_RULES.find(([pattern]) => pattern.test(label))?.[1] ?? MIXED_CATEGORY,
    aliases: [],
    detailedDirective: directive,
    fiveTrackCue: {
      gaze: `围绕“${label}”调整视线方向和停留`,
      breath: '配合情境自然改变呼吸快慢',
      shoulders: '用肩颈的收紧或放松承接情绪',
      body: '用克制的重心、手部或头部动作落地',
      voice: '让声线、停顿和尾音匹配当前台词',
    },
    source: group === 'deep' ? 'fusion-50' : 'classified-100',
    supportsDetailedAnatomy: group === 'deep',
  }
}

export const STORYBOARD_EMOTION_CATALOG: readonly StoryboardEmotionEntry[] = [
  ...DEEP_EMOTIONS.map(([label, directive], index) => entry('deep', index, label, directive)),
  ...EXTENDED_LABELS.map((label, index) => entry('extended', index, label)),
]

/**
 * An unknown id gives undefined, which lets callers use this as a yes-or-no test.
 */
export function findStoryboardEmotionEntry(id: string): StoryboardEmotionEntry | undefined {
  return STORYBOARD_EMOTION_CATALOG.find((emotion) => emotion.id === id)
}

// Tells by counting whether a text is written as a screenplay, so that the model need not guess.
import { bullets, lines } from '@shared/ai/prompt-layout'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { readUnitTitle } from '@shared/text/unit-titles'

export interface SourceFormatDetection {
  format: 'screenplay' | 'prose'
  confidence: 'high' | 'medium' | 'low'
  /** With one decimal. */
  score: number
  metrics: { label: string; value: string }[]
  /** Lines that show the form. */
  evidence: string[]
}

const SCENE_LINE = /^(?:\d{1,3}[-－—]\d{1,3}\s+\S|(?:INT|EXT)\b)/
const CAST_LINE = /^人物[：:]/
const ACTION_LINE = /^△/
const DIALOGUE_LINE = /^(?!人物[：:])[\p{Script=Han}A-Za-z\d·_\- ]{1,18}(?:（[^）]{1,24}）)?(?:OS|VO)?[：:]/u
// Bounded, or a bracket that is never closed would be followed to the end of the text for every mark in it.
const VOICE_OVER = /（[^（）]{0,100}(?:OS|VO)[^（）]{0,100}）|(?:OS|VO)[：:]/
const MARKED_LINE = /^【[^】]+】/
const FLASHBACK = /【[^【】]{0,100}(?:闪回|闪出)[^【】]{0,100}】/g
const SUBTITLE_CARD = /^【字幕[^【】]*】/gm
const OLD_LABEL = /^【(?:本集钩子|下集预告)】/gm

const EVIDENCE_LENGTH = 80

function isEpisodeLine(line: string): boolean {
  const { unit, rest = '' } = readUnitTitle(line) ?? {}
  return unit === '集' && /^(?:$|[：:\s])/.test(rest)
}

const oneDecimal = (value: number) => Math.round(value * 10) / 10
const share = (part: number, whole: number) => `${whole ? ((part / whole) * 100).toFixed(1) : 0}%`

function averageLength(texts: readonly string[]): string {
  const length = texts.reduce((sum, text) => sum + text.length, 0)
  return `${texts.length ? Math.round(length / texts.length) : 0}字`
}

export function detectSourceFormat(text: string): SourceFormatDetection {
  const all = spokenLines(text).flatMap((line) => line.text.trim() || [])
  const like = (pattern: RegExp) => all.filter((line) => pattern.test(line))
  const count = (pattern: RegExp) => text.match(pattern)?.length ?? 0
  const episodes = all.filter(isEpisodeLine)
  const scenes = like(SCENE_LINE)
  const casts = like(CAST_LINE)
  const actions = like(ACTION_LINE)
  const dialogue = like(DIALOGUE_LINE)
  const voiceOvers = dialogue.filter((line) => VOICE_OVER.test(line))
  const marked = like(MARKED_LINE)

  // The caps keep a long text from winning by its dialogue alone.
  const score =
    3 * episodes.length +
    3 * scenes.length +
    2 * casts.length +
    0.5 * Math.min(actions.length, 24) +
    0.25 * Math.min(dialogue.length, 48) +
    0.5 * Math.min(voiceOvers.length, 16) +
    0.5 * Math.min(marked.length, 16)
  const isBuiltAsScript =
    episodes.length > 0 && casts.length > 0 && (scenes.length > 0 || actions.length >= 3) && dialogue.length >= 3
  const isScript = isBuiltAsScript || score >= 12
  const isSure = isScript ? score >= 18 && (scenes.length > 0 || actions.length >= 6) : score >= 7
  const confidence = isScript ? (isSure ? 'high' : 'medium') : isSure ? 'medium' : 'low'

  const metrics = {
    检测格式: isScript ? '短剧/剧本' : '小说/散文式正文',
    检测置信度: confidence,
    格式评分: oneDecimal(score),
    非空行数: all.length,
    集标题行: episodes.length,
    场景头行: scenes.length,
    人物行: casts.length,
    '镜头/动作行': actions.length,
    角色台词行: dialogue.length,
    'OS/VO行': voiceOvers.length,
    特殊标记行: marked.length,
    闪回标记: count(FLASHBACK),
    字幕卡: count(SUBTITLE_CARD),
    '旧钩子/预告标签': count(OLD_LABEL),
    台词行占比: share(dialogue.length, all.length),
    '镜头/动作行占比': share(actions.length, all.length),
    'OS/VO占台词比例': share(voiceOvers.length, dialogue.length),
    '台词/动作行比': actions.length ? `${(dialogue.length / actions.length).toFixed(2)}:1` : '0:1',
    平均台词行长度: averageLength(dialogue),
    平均动作行长度: averageLength(actions),
  }
  const evidence = [episodes, scenes, casts.slice(0, 1), actions, dialogue].flatMap((found) => found.slice(0, 2))
  return {
    format: isScript ? 'screenplay' : 'prose',
    confidence,
    score: oneDecimal(score),
    metrics: Object.entries(metrics).map(([label, value]) => ({ label, value: String(value) })),
    evidence: evidence.map((line) => line.slice(0, EVIDENCE_LENGTH)),
  }
}

export function formatDetectionBlock({ metrics, evidence }: SourceFormatDetection): string {
  return lines(
    '## 本地格式检测与确定性统计\n',
    bullets(metrics.map(({ label, value }) => `${label}：${value}`)),
    '\n格式证据样例：',
    bullets(evidence.length ? evidence : ['暂无明显格式证据']),
  )
}

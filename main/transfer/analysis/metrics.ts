import type { ReferenceStyleMetric } from '@shared/knowledge/types'
import { classifyScriptLine } from '@shared/short-drama/script-lines'
import { SENTENCE_MARK } from '@shared/text/headings'
import { countTextCharacters } from '@shared/transfer/imported-text'
import { splitParagraphs } from './sections'

const QUOTATION_MARK = /[“”「」『』"']/
const SHORT_SENTENCE_LENGTH = 18

const ratio = (part: number, whole: number) => (whole ? part / whole : 0)
const percent = (part: number, whole: number) => `${Math.round(ratio(part, whole) * 100)}%`

function isDialogue(paragraph: string): boolean {
  return QUOTATION_MARK.test(paragraph) || ['dialogue', 'bare-dialogue'].includes(classifyScriptLine(paragraph))
}

export function computeMetrics(text: string, chapters: readonly string[]): ReferenceStyleMetric[] {
  const characters = countTextCharacters(text)
  const paragraphs = splitParagraphs(text)
  const sentenceLengths = text.split(SENTENCE_MARK).map(countTextCharacters).filter(Boolean)
  const shortSentences = sentenceLengths.filter((length) => length <= SHORT_SENTENCE_LENGTH)
  const emotionMarks = text.match(/[!?！？]/g)?.length ?? 0
  return [
    { label: '总字数', value: `${characters.toLocaleString('zh-CN')} 字` },
    { label: '章节估计', value: `${Math.max(chapters.length, 1)} 段/章` },
    { label: '平均句长', value: `${ratio(characters, sentenceLengths.length).toFixed(1)} 字/句` },
    { label: '对白段落占比', value: percent(paragraphs.filter(isDialogue).length, paragraphs.length) },
    { label: '短句比例', value: percent(shortSentences.length, sentenceLengths.length) },
    { label: '情绪标点密度', value: `每千字 ${(ratio(emotionMarks, characters) * 1000).toFixed(1)} 个` },
  ]
}

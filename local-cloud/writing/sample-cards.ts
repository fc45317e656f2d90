// Sample reviews of one episode. They quote the text in the prompt, so that their cards can really be accepted.
import { REVIEW_DIMENSIONS } from '@shared/review/vocabulary'
import { asRecord, asText, parseJson, recordList } from '@shared/values'

export const NOT_A_MODEL = '这是本地云的示例，没有真正读过剧本。'

/** What stands below the last line `<label>：`, up to the block that begins with `next`. */
export function textUnder(prompt: string, label: string, next: string): string {
  // The last label counts, so the same label earlier in the prompt does no harm. The 3 added below
  // covers the colon and the two line breaks around the label.
  const start = prompt.lastIndexOf(`\n${label}：\n`)
  if (start < 0) return ''
  const text = prompt.slice(start + label.length + 3)
  const end = text.lastIndexOf(`\n\n${next}`)
  return end < 0 ? text : text.slice(0, end)
}

/**
 * Unlike textUnder, this reads the first place where the label stands, and only the one line below
 * it, so the JSON must not be spread over several lines.
 */
export const jsonUnder = (prompt: string, label: string): unknown =>
  parseJson(prompt.split(`\n${label}：\n`)[1]?.split('\n', 1)[0])

export const isAction = (line: string) => line.startsWith('△')
/**
 * A speaker of 1 to 40 characters, a full-width colon and at least one character of speech:
 * "林晚：谁？" passes, "人物：林晚" does not.
 */
export const isSpeech = (line: string) => /^(?!人物|字幕|第.+集)[^△：]{1,40}：./.test(line)

/** The lines that occur once: speeches and actions where there are any. */
export function quotableLines(text: string): string[] {
  // Uniqueness is tested on the whole text, so a line that also occurs inside a longer one is
  // dropped too. A quote therefore points to a single place.
  const once = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && line.length <= 300 && text.indexOf(line) === text.lastIndexOf(line))
  const played = once.filter((line) => isAction(line) || isSpeech(line))
  return played.length > 0 ? played : once
}

export const reworded = (line: string, mark = '示例改写') => `${line}（${mark}）`

/**
 * Gives a list of one card, or an empty list when there is no line, so callers can spread the
 * result without a check. An absent crossChapter vanishes when the review is serialised.
 */
function card(line: string | undefined, category: string, title: string, crossChapter?: object) {
  if (!line) return []
  const explanation = `【示例】${NOT_A_MODEL}采纳后只会在这一行末尾加上“（示例改写）”，可以撤销。`
  const rewrite = { sourceText: line, replacementText: reworded(line), deleteSuggestion: false }
  return [{ severity: 'warning', category, title: `示例：${title}`, explanation, ...rewrite, crossChapter }]
}

function review(candidates: object[]): string {
  const comment = '示例评分，不是模型的判断。'
  const dimensionScores = REVIEW_DIMENSIONS.map((dimension, index) => ({ dimension, score: 8 - (index % 2), comment }))
  // The status follows from the cards, so a review without any passes.
  const qualityStatus = candidates.length > 0 ? 'needs-revision' : 'pass'
  return JSON.stringify({ review: { qualityStatus, dimensionScores, candidates, truncated: false } })
}

/** The episode's lines on which no earlier channel has a card. */
function freeLines(prompt: string): string[] {
  const lines = quotableLines(textUnder(prompt, '正式正文', '只返回 review JSON'))
  // A line counts as taken only where the prompt has it as sourceText with title right behind it.
  // JSON.stringify escapes quotation marks in the line as they would be in that JSON.
  return lines.filter((line) => !prompt.includes(`"sourceText":${JSON.stringify(line)},"title"`))
}

/**
 * Each duty with an anchor gives a card that carries its globalFindingId and role. The closing
 * line is used only when no duty gave one.
 */
function storyCards(prompt: string) {
  const duties = recordList(jsonUnder(prompt, '本集必须执行的跨集责任目标')).flatMap(({ globalFindingId, target }) => {
    const { anchorText, role } = asRecord(target)
    return card(asText(anchorText), 'continuity', '为后面的转折补一处铺垫', { globalFindingId, role })
  })
  return duties.length > 0 ? duties : card(freeLines(prompt).at(-1), 'hook', '结尾的悬念可以更具体')
}

function languageCards(prompt: string) {
  const lines = freeLines(prompt)
  return card(lines.find(isSpeech) ?? lines[0], 'dialogue', '这句台词可以更利落')
}

function filmabilityCards(prompt: string) {
  const lines = freeLines(prompt)
  return card(lines.find(isAction) ?? lines[0], 'filmable', '给这个动作一个看得见的落点')
}

/**
 * With an old card in the prompt, only that card is written again: it keeps its source line and
 * crossChapter, and the new mark goes behind its earlier replacement, or behind the source line if
 * there was none.
 */
function wholeEpisodeCards(prompt: string) {
  const old = parseJson(textUnder(prompt, '旧卡片', '当前分集：'))
  if (!old) return [...storyCards(prompt), ...languageCards(prompt)]
  const { sourceText, replacementText, crossChapter } = asRecord(old)
  return card(asText(sourceText), 'wording', '重写这张卡').map((again) => ({
    ...again,
    replacementText: reworded(asText(replacementText) || again.sourceText, '示例重写'),
    crossChapter,
  }))
}

function conversionCards(prompt: string) {
  const lines = quotableLines(textUnder(prompt, '当前分集正式正文', '返回紧凑候选 IR'))
  // The last line has the story channel's card.
  return card(lines.at(-2) ?? lines[0], 'continuity', '在这里补上缺的一环')
}

function newWording(prompt: string): string {
  const passage = textUnder(prompt, '当前原文', '卡片当前建议：')
  const current = textUnder(prompt, '卡片当前建议', '原文附近上下文')
  // The mark switches when the current suggestion already ends with the first one, so asking again
  // gives a different wording. Both start from the passage itself, so marks do not pile up.
  const replacementText = reworded(passage, current.endsWith('（示例新写法）') ? '示例另一种写法' : '示例新写法')
  return JSON.stringify({ suggestion: { title: '示例：换一种写法', explanation: NOT_A_MODEL, replacementText } })
}

export const CARD_SAMPLES: Record<string, (prompt: string) => string> = {
  'short-drama-review': (prompt) => review(wholeEpisodeCards(prompt)),
  'short-drama-review-story': (prompt) => review(storyCards(prompt)),
  'short-drama-review-language': (prompt) => review(languageCards(prompt)),
  'short-drama-review-filmability': (prompt) => review(filmabilityCards(prompt)),
  'short-drama-review-diagnostic-conversion': (prompt) => review(conversionCards(prompt)),
  'short-drama-review-card-inspiration': newWording,
}

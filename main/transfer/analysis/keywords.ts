import { UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'

const KEYWORD_TEXT_CLIP = 60_000
const KEYWORD_MAX_LENGTH = 8
const LONG_TEXT_LENGTH = 12_000
const BEST_RANK_SCORE = 30

const STOP_WORDS = new Set(
  `我们 你们 他们 她们 它们 自己 大家 别人 对方 众人 有人 什么 怎么 怎么样 为什么 哪里 这里 那里 这样 那样 这么 那么 这些 那些
  这种 那种 如此 没有 不是 就是 还是 只是 可是 但是 于是 而是 也是 都是 不过 而且 并且 或者 因为 所以 如果 虽然 然而 然后 甚至
  已经 正在 曾经 现在 刚才 此时 此刻 这时 之后 之前 以后 以前 随后 最后 终于 突然 忽然 顿时 立刻 马上 一直 一些 一样 一点 一声
  一眼 一边 一起 一切 一般 有些 有点 所有 可以 可能 应该 不能 不会 不要 能够 知道 觉得 感觉 看到 看见 听到 发现 开始 继续 起来
  过来 过去 下来 下去 上来 似乎 仿佛 好像 竟然 居然 其实 当然 真的 非常 十分 还有 只有 东西 事情 地方 样子 里面 外面`.split(
    /\s+/,
  ),
)
const GENERIC_KEYWORD_RE =
  /^(?:[说问笑答喊叫]道|[看说笑想望盯]着|[点摇抬低回转]+头|[心眼手脸身][中里上]|正文|本章|未完待续|作者)$/
/** The segmenter may have cut 第十二 from its 章. */
const CHAPTER_TOKEN_RE = new RegExp(`^(?:第${UNIT_NUMBER_TOKEN_PATTERN}[章回节集话卷]?|chapter|episode)$`, 'i')
const REFUSED_FORMS = [
  GENERIC_KEYWORD_RE,
  CHAPTER_TOKEN_RE,
  /^[a-z\d]{1,2}$/i,
  /[^\p{Script=Han}a-zA-Z\d·_-]/u,
  /(\D)\1\1/u,
  /^(?:这个|那个|一种|一个)|(?:时候|一下|出来|进去)$/,
]

async function loadSegmenter() {
  const [{ Jieba, TfIdf }, { dict, idf }] = await Promise.all([
    import('@node-rs/jieba'),
    import('@node-rs/jieba/dict.js'),
  ])
  return { segmenter: Jieba.withDict(dict), tfIdf: TfIdf.withDict(idf) }
}

let loading: ReturnType<typeof loadSegmenter> | undefined

const normalizeKeywordCandidate = (token: string) => token.normalize('NFKC').trim()

export function isValidKeywordCandidate(keyword: string): boolean {
  if (keyword.length < 2 || keyword.length > KEYWORD_MAX_LENGTH || STOP_WORDS.has(keyword)) return false
  return /[\p{Script=Han}a-zA-Z]/u.test(keyword) && !REFUSED_FORMS.some((form) => form.test(keyword))
}

/** With 林黛玉 taken, 黛玉 says nothing new. */
export function selectDistinctKeywords(ranked: readonly string[], limit: number): string[] {
  const selected: string[] = []
  for (const keyword of ranked) {
    if (selected.length >= limit) break
    const isVariant = (other: string) =>
      Math.abs(other.length - keyword.length) <= 2 && (other.includes(keyword) || keyword.includes(other))
    if (!selected.some(isVariant)) selected.push(keyword)
  }
  return selected
}

function frequencyScore(token: string, frequency: number, isLongText: boolean): number {
  const nameBonus = /^\p{Script=Han}{3,6}$/u.test(token) ? 3 : 0
  return 4 * frequency + Math.min(token.length, 6) + nameBonus - (isLongText && frequency < 2 ? 3 : 0)
}

/** The best first. The segmenter takes half a second to load, at the first call only. */
export async function extractKeywords(fullText: string, limit = 10): Promise<string[]> {
  const { segmenter, tfIdf } = await (loading ??= loadSegmenter())
  const text = fullText.slice(0, KEYWORD_TEXT_CLIP)

  const frequencies = new Map<string, number>()
  for (const token of segmenter.cut(text, false).map(normalizeKeywordCandidate)) {
    if (isValidKeywordCandidate(token)) frequencies.set(token, (frequencies.get(token) ?? 0) + 1)
  }

  const scores = new Map<string, number>()
  const add = (keyword: string, score: number) => scores.set(keyword, (scores.get(keyword) ?? 0) + score)
  for (const [rank, entry] of tfIdf.extractKeywords(segmenter, text, Math.max(3 * limit, 24)).entries()) {
    const keyword = normalizeKeywordCandidate(entry.keyword)
    if (isValidKeywordCandidate(keyword)) add(keyword, Math.max(0, BEST_RANK_SCORE - rank))
  }
  for (const [token, count] of frequencies) add(token, frequencyScore(token, count, text.length > LONG_TEXT_LENGTH))

  const ranked = [...scores]
    .map(([keyword, score]) => ({ keyword, score, frequency: frequencies.get(keyword) ?? 0 }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || b.frequency - a.frequency || b.keyword.length - a.keyword.length)
    .map(({ keyword }) => keyword)
  return selectDistinctKeywords(ranked, limit)
}

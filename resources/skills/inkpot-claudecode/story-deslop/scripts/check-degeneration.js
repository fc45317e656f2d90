// Finds the marks of a model that lost its way while writing. It changes nothing.
const { around, findingsOf, inReadingOrder, runChecker } = require('./lib/findings')
const {
  hasYamlFrontMatter,
  isDialogueLike,
  isDivider,
  proseBlocks,
  stripQuoted,
  visibleLength,
} = require('./lib/prose')

/** @typedef {import('./lib/prose').Line} Line */

const ADJACENT_MIN_LEN = 6
const REPEAT_MIN_LEN = 12
const REPEAT_MIN_COUNT = 3
/** Emphasis may close behind the sentence. */
const CLOSING_MARK = /[。.！？!?…⋯～~”’"'＂』」〞〟﹂﹄｣）)】][*_]{0,3}$/
/** What stands below the text: the author's last word, his note to the readers, or who has signed a letter. */
const THE_END =
  /^[（(【—\s-]*(?:(?:全[文书書]|正文|本[章集卷])?[完终終]|未完待[续續])[）)】—\s-]*$|^(?:P\.?S\b|作者有[话話][说說]|[题題]外[话話])|^—{1,2}\s*[\p{L}·]{1,12}$/iu
/** What is not hard can be a character's ordinary speech. */
const PLACEHOLDER_PATTERNS = [
  { pattern: /\bTODO\b|待[补補]充|[占佔]位符/, label: '占位符', hard: true },
  { pattern: /此[处處]省略/, label: '省略说明', hard: true },
  { pattern: /作[为為] ?AI/, label: 'AI 自述', hard: false },
  {
    pattern: /我[无無]法[继繼][续續](?:[创創]作|生成|撰[写寫]|提供|[协協]助|回答|[处處]理|[为為][您你])|抱歉，我不能/,
    label: '拒绝语',
    hard: false,
  },
]
const META_TIER1_RE = /[细細][纲綱]|小[节節]大[纲綱]|爽[点點]|章末[钩鉤]子|人[设設]卡/
/**
 * These words can belong to the story, so metaLeakOf gives them an advisory finding at most. A
 * META_TIER1_RE word goes first even when it stands later in the line, and blocks outside
 * dialogue.
 */
const META_TIER2_RE = /第[一二三四五六七八九十百千万萬两兩零〇\d]{1,12}章|上一章|本章|下一章/
const CHAPTER_TITLE = /^第[一二三四五六七八九十百千万萬两兩零〇\d]+章/

/**
 * The severity bound here decides the exit code: runChecker turns a blocking finding into 1, while
 * an advisory one is printed and leaves the code alone.
 */
const repeat = findingsOf('verbatim-repeat', 'blocking')
const truncated = findingsOf('truncated', 'blocking')
const placeholder = findingsOf('placeholder-leak', 'blocking')
const blockingMeta = findingsOf('meta-leak', 'blocking')
const advisoryMeta = findingsOf('meta-leak', 'advisory')

/** @param {Line} line */
const isContent = ({ trimmed }) => trimmed !== '' && !/^#{1,6}(\s|$)/.test(trimmed) && !isDivider(trimmed)

/** @param {Line[]} body */
function findRepetition(body) {
  const findings = []
  /** @type {Map<string, { line: number, count: number }>} */
  const sentences = new Map()
  for (const [index, { number, trimmed }] of body.entries()) {
    const narration = stripQuoted(trimmed)
    // Blank lines, headings and dividers are already gone from body, so equal lines count as
    // adjacent across them. The length is taken from the narration, so a repeated line of pure
    // dialogue passes. Three equal lines give two findings, at the second and the third.
    if (trimmed === body[index - 1]?.trimmed && visibleLength(narration) >= ADJACENT_MIN_LEN) {
      findings.push(repeat(number, 1, '逐行复读（紧邻整行重复）：疑似模型打转，重写本段、删掉重复。', trimmed))
    }
    for (const piece of narration.split(/[。！？!?]/)) {
      const sentence = piece.trim()
      const seen = sentences.get(sentence)
      if (seen) seen.count++
      else if (visibleLength(sentence) >= REPEAT_MIN_LEN) sentences.set(sentence, { line: number, count: 1 })
    }
  }
  for (const [sentence, { line, count }] of sentences) {
    if (count < REPEAT_MIN_COUNT) continue
    findings.push(repeat(line, 1, `长句复读（同句出现 ${count} 次）：疑似模型打转，重写、保留一处。`, sentence))
  }
  return findings
}

/** @param {Line[]} body */
function findTruncation(body) {
  // Closing notes and signatures need no full stop, so the test falls on the last line that is
  // neither. A body with no such line yields no finding.
  const last = body.findLast(({ trimmed }) => !THE_END.test(trimmed))
  if (!last || CLOSING_MARK.test(last.trimmed)) return []
  const advice = '疑似截断：正文末尾未以句末/收尾标点结束，可能被模型中途切断；补完结尾或重写收尾。'
  return [truncated(last.number, last.trimmed.length, advice, last.trimmed.slice(-24))]
}

/** @param {Line[]} body */
function findPlaceholders(body) {
  return body.flatMap(({ number, text }) => {
    // The first matching entry wins, so a line gives at most one finding. A soft pattern is passed
    // over as soon as the line holds a quotation, even if the match lies outside it.
    const entry = PLACEHOLDER_PATTERNS.find(
      ({ pattern, hard }) => pattern.test(text) && (hard || !isDialogueLike(text)),
    )
    if (!entry) return []
    const index = text.search(entry.pattern)
    const advice = `${entry.label}：正文混入元信息/拒绝语/占位符，重写本段干净落地。`
    return placeholder(number, index + 1, advice, around(text, index, 4, 20))
  })
}

/** @param {Line} line */
function metaLeakOf({ number, text }) {
  const pipelineWord = META_TIER1_RE.exec(text)
  const match = pipelineWord ?? META_TIER2_RE.exec(text)
  if (!match) return []
  const column = match.index + 1
  const passage = around(text, match.index, 6, 18)
  if (!pipelineWord) {
    const advice = `元信息泄漏：「${match[0]}」疑似工程/章节结构词混入正文；改成角色当下可感知的事件锚点或相对时间。例外：角色在故事内真实阅读/讨论「第X章」、真身为作者/读者、或故事内系统/界面用语。`
    return [advisoryMeta(number, column, advice, passage)]
  }
  const advice = `工程词泄漏：「${match[0]}」是写作流水线术语，正文里不该出现；改成角色/场景内表达。`
  if (!isDialogueLike(text)) return [blockingMeta(number, column, advice, passage)]
  return [
    advisoryMeta(number, column, `${advice}例外：角色为作者/编剧、在故事内真实讨论创作时，台词里可能合法。`, passage),
  ]
}

/** @param {Line[]} body */
function findMetaLeak(body) {
  // Markdown headings never reach body, but a bare title such as 第十二章 does, and META_TIER2_RE
  // would report it. The filter on THE_END does the same service for a closing （本章完）, which
  // contains 本章.
  const hasTitle = CHAPTER_TITLE.test(body[0]?.trimmed ?? '')
  return body
    .slice(hasTitle ? 1 : 0)
    .filter(({ trimmed }) => !THE_END.test(trimmed))
    .flatMap(metaLeakOf)
}

/** @param {string} text */
function scanDocument(text) {
  // A fence closes on the same character whatever its length, so tildes inside a backtick block
  // stay part of it. Flattening keeps the positions right because a Line carries its number in the
  // document.
  const body = proseBlocks(text, (marker, opening) => marker[0] === opening[0])
    .flat()
    .filter(isContent)
  return inReadingOrder([findRepetition, findTruncation, findPlaceholders, findMetaLeak].map((rule) => rule(body)))
}

module.exports = { scanDocument, findRepetition, findTruncation, findPlaceholders, findMetaLeak, hasYamlFrontMatter }

if (require.main === module) process.exitCode = runChecker(process.argv.slice(2), scanDocument)

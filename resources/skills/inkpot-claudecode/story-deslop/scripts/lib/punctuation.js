// Replaces the pause marks of a text by what their neighbours call for, and converts its quotes on request.
const { frontMatterLength, splitLines } = require('./prose')

/** @typedef {'keep' | 'ascii' | 'yan'} QuoteMode */
/** @typedef {{ line: number, column: number, type: string, message: string }} Finding */
/** @typedef {(index: number, type: string, message: string) => void} Report */

const PAUSE_MARK = /[…⋯]+|\.{3,}|—{1,2}|─{1,2}|―{1,2}|-{2,}/g
/** What may part a mark from the word after it: blanks, emphasis and further marks. */
const GAP = /(?:[\s*…⋯—─―]|\.{3,}|-{2,})*/y
const PAUSES = new Set('…⋯—─―-')
const ELLIPSIS = /[.…⋯]/
/** A quotation that ends inside a sentence, which goes on with a mark of its own. */
const QUOTED_WITHIN = /[”」』〞〟﹂﹄｣]+[，,。.!！?？;；:：、]/y
const OPENERS = new Set('「『（(“‘【《〈〔［〝﹁﹃｢')
const CLOSING_QUOTES = new Set('”」』〞〟﹂﹄｣')
const CLOSERS = new Set([...CLOSING_QUOTES, ...'’）)】》〉〕］'])
const SENTENCE_PUNCTUATION = new Set('，,。.!！?？;；:：')
const PUNCTUATION = new Set([...SENTENCE_PUNCTUATION, ...CLOSERS, ..."、“‘'"])
const EXPLAINING_START =
  /(?:因[为為]|原[来來]|[这這那]是|也就是|[换換]句[话話]|[说說]白了|所[谓謂]|答案|原因|[结結]果|真相|[问問][题題]在[于於])/y
const ANNOUNCING_END = /(?:原因|答案|真相|[结結][果论論]|[问問][题題]|[选選][择擇]|意思)$/

/**
 * The same line, with quotation marks that tell by themselves whether they open or close.
 * @param {string} line
 */
function withPairedQuotes(line) {
  const last = line.trimEnd().length - 1
  let isOpen = false
  return line.replace(/["＂]/g, (_, index) => {
    // What closes a line may have been opened on an earlier one.
    isOpen = !isOpen && index < last
    return isOpen ? '“' : '”'
  })
}

/**
 * The mark itself where it is all that somebody says: no other mark tells of silence.
 * @param {string} line
 * @param {number} start
 * @param {number} length
 */
function choosePauseReplacement(line, start, length) {
  let beforeAt = start - 1
  while (/[\s*]/.test(line.charAt(beforeAt))) beforeAt--
  const before = line.charAt(beforeAt)
  // What somebody has said brings its own full stop.
  const ending = CLOSING_QUOTES.has(before) ? line.charAt(beforeAt - 1) : before
  if (!before || SENTENCE_PUNCTUATION.has(ending) || PAUSES.has(ending)) return ''
  GAP.lastIndex = start + length
  const afterAt = start + length + (GAP.exec(line)?.[0].length ?? 0)
  const after = line.charAt(afterAt)
  if (OPENERS.has(before)) return CLOSERS.has(after) ? line.slice(start, start + length) : ''
  // An ellipsis counts down.
  if (/\d/.test(before) && /\d/.test(after) && !ELLIPSIS.test(line.charAt(start))) return '到'
  QUOTED_WITHIN.lastIndex = afterAt
  if (QUOTED_WITHIN.test(line)) return ''
  if (!after || CLOSING_QUOTES.has(after)) return '。'
  if (PUNCTUATION.has(after)) return ''
  EXPLAINING_START.lastIndex = afterAt
  const isAnnounced = ANNOUNCING_END.test(line.slice(Math.max(0, beforeAt - 1), beforeAt + 1))
  return isAnnounced || EXPLAINING_START.test(line) ? '：' : '，'
}

/** @param {string} mark */
function typeOfMark(mark) {
  if (mark.startsWith('-')) return 'double-hyphen'
  return /[—─―]/.test(mark) ? 'em-dash' : 'ellipsis'
}

/** @param {string} line @param {Report} report */
function normalizePausePunctuation(line, report) {
  const paired = withPairedQuotes(line)
  return line.replace(PAUSE_MARK, (mark, index) => {
    const replacement = choosePauseReplacement(paired, index, mark.length)
    const change = replacement ? `替换为「${replacement}」。` : '移除重复标点。'
    report(index, typeOfMark(mark), replacement === mark ? '引号里只有停顿，保留原样；请改写成动作或神态。' : change)
    return replacement
  })
}

/**
 * @param {string} line
 * @param {QuoteMode} mode
 * @param {{ isOpen: boolean }} quotation Carries from line to line.
 * @param {Report} report
 */
function normalizeQuotes(line, mode, quotation, report) {
  if (mode === 'keep') return line
  if (mode === 'ascii') {
    return line.replace(/[「」『』“”＂〝〞〟﹁﹂﹃﹄｢｣]/g, (_, index) => {
      report(index, 'quote-style', '按显式 quote-mode 转为半角双引号。')
      return '"'
    })
  }
  const textStart = line.search(/\S/)
  return line.replace(/["＂“”〝〞〟]/g, (quote, index) => {
    report(index, 'quote-style', '按显式 quote-mode 转为盐言引号。')
    // A paragraph that begins with a quotation opens one, whether or not the last paragraph has closed its own.
    quotation.isOpen = !/[”〞〟]/.test(quote) && (!quotation.isOpen || index === textStart)
    return quotation.isOpen ? '「' : '」'
  })
}

/** @param {string} text @param {QuoteMode} [quoteMode] */
function normalizeDocument(text, quoteMode = 'keep') {
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const endsWithBreak = text.endsWith('\n')
  const lines = splitLines(text)
  if (endsWithBreak) lines.pop()
  const frontMatter = frontMatterLength(lines)
  /** @type {Finding[]} */
  const findings = []
  const kept = []
  const quotation = { isOpen: false }
  let inFence = false

  for (const [index, line] of lines.entries()) {
    /** @type {Report} */
    const report = (at, type, message) => void findings.push({ line: index + 1, column: at + 1, type, message })
    const trimmed = line.trim()
    const isFence = trimmed.startsWith('```')
    if (isFence) inFence = !inFence
    if (isFence || inFence || index < frontMatter) kept.push(line)
    else if (trimmed === '---')
      report(line.indexOf('-'), 'markdown-divider', '正文中不要使用 markdown 分隔线；建议移除该行。')
    else kept.push(normalizeQuotes(normalizePausePunctuation(line, report), quoteMode, quotation, report))
  }
  return { text: kept.join(lineBreak) + (endsWithBreak ? lineBreak : ''), findings }
}

module.exports = { normalizeDocument, normalizePausePunctuation, choosePauseReplacement, normalizeQuotes }

// Replaces the pause marks of a text by what their neighbours call for, and converts its quotes on request.
const { frontMatterLength, splitLines } = require('./prose')

/** @typedef {'keep' | 'ascii' | 'yan'} QuoteMode */
/** @typedef {{ line: number, column: number, type: string, message: string }} Finding */
/** @typedef {(index: number, type: string, message: string) => void} Report */

const PAUSE_MARK = /…+|\.{3,}|——|—|-{2,}/g
const OPENERS = new Set('「『（(“‘')
const CLOSING_QUOTES = new Set('"”」』')
const SENTENCE_PUNCTUATION = new Set('，,。.!！?？;；:：…')
const PUNCTUATION = new Set([...SENTENCE_PUNCTUATION, ...'、“”‘’」』）)"\''])
const EXPLAINING_STARTS = [
  '因为',
  '原来',
  '这是',
  '那是',
  '也就是',
  '换句话',
  '说白了',
  '所谓',
  '答案',
  '原因',
  '结果',
  '真相',
  '问题在于',
]
const ANNOUNCING_ENDS = ['原因', '答案', '真相', '结果', '结论', '问题', '选择', '意思']

/**
 * The nearest position that holds no white space; it may lie outside the line.
 * @param {string} line
 * @param {number} from
 * @param {1 | -1} step
 */
function nearest(line, from, step) {
  let at = from
  while (/\s/.test(line.charAt(at))) at += step
  return at
}

/** @param {string} line @param {number} start @param {number} length */
function choosePauseReplacement(line, start, length) {
  const beforeAt = nearest(line, start - 1, -1)
  const afterAt = nearest(line, start + length, 1)
  const before = line.charAt(beforeAt)
  const after = line.charAt(afterAt)
  if (!before || OPENERS.has(before)) return ''
  if (/\d/.test(before) && /\d/.test(after)) return '到'
  if (SENTENCE_PUNCTUATION.has(before)) return ''
  if (!after || CLOSING_QUOTES.has(after)) return '。'
  if (PUNCTUATION.has(after)) return ''
  if (EXPLAINING_STARTS.some((word) => line.startsWith(word, afterAt))) return '：'
  return ANNOUNCING_ENDS.some((word) => line.endsWith(word, beforeAt + 1)) ? '：' : '，'
}

/** @param {string} mark */
function typeOfMark(mark) {
  if (mark.startsWith('-')) return 'double-hyphen'
  return mark.includes('—') ? 'em-dash' : 'ellipsis'
}

/** @param {string} line @param {Report} report */
function normalizePausePunctuation(line, report) {
  return line.replace(PAUSE_MARK, (mark, index) => {
    const replacement = choosePauseReplacement(line, index, mark.length)
    report(index, typeOfMark(mark), replacement ? `替换为「${replacement}」。` : '移除重复标点。')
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
    return line.replace(/[「」『』“”]/g, (_, index) => {
      report(index, 'quote-style', '按显式 quote-mode 转为半角双引号。')
      return '"'
    })
  }
  return line.replace(/["“”]/g, (quote, index) => {
    report(index, 'quote-style', '按显式 quote-mode 转为盐言引号。')
    quotation.isOpen = quote !== '”' && !quotation.isOpen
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

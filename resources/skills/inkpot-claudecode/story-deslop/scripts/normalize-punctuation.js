// Rewrites prose files so that they hold no ellipses, dashes or divider lines; with --check it only reports.
const { readManuscript, replaceManuscript } = require('./lib/files')
const { printFindings } = require('./lib/findings')
const { hasYamlFrontMatter } = require('./lib/prose')
const punctuation = require('./lib/punctuation')

const QUOTE_MODES = /** @type {const} */ (['keep', 'ascii', 'yan'])
const USAGE = `Usage: node normalize-punctuation.js [--check] [--quote-mode keep|ascii|yan] <file...>

Rewrites UTF-8 prose files in place: ellipses, em dashes and double hyphens become Chinese punctuation, and "---"
lines are removed. Front matter and backtick fences stay as they are.

  --check              report what would change, and write nothing
  --quote-mode <mode>  keep (default), ascii for "", or yan for 「」
  -h, --help           show this text`

/** @typedef {{ check: boolean, quoteMode: import('./lib/punctuation').QuoteMode, files: string[] }} Options */

/** @param {string[]} args @returns {Options | { error: string } | 'help'} */
function parseArguments(args) {
  const files = []
  let check = false
  let mode = 'keep'
  // The loop and the option below share one iterator, so next() takes the mode out of the loop:
  // with --quote-mode yan a.md, yan becomes the mode and a.md alone lands in files. A loop over
  // args itself would take yan for a file.
  const rest = args.values()
  for (const arg of rest) {
    if (arg === '-h' || arg === '--help') return 'help'
    if (arg === '--check') check = true
    else if (arg === '--quote-mode') {
      // Whatever follows is taken as the mode, so --quote-mode --check ends as an invalid mode,
      // found after the loop.
      mode = rest.next().value ?? ''
      if (!mode) return { error: '--quote-mode requires keep, ascii, or yan' }
    } else if (arg.startsWith('--quote-mode=')) mode = arg.slice('--quote-mode='.length)
    else if (arg.startsWith('-')) return { error: `Unknown option: ${arg}` }
    else files.push(arg)
  }
  const quoteMode = QUOTE_MODES.find((known) => known === mode)
  if (!quoteMode) return { error: `Invalid --quote-mode: ${mode}` }
  return files.length ? { check, quoteMode, files } : { error: 'No files provided' }
}

/** @param {string} file @param {Options} options @returns {'clean' | 'touched' | 'failed'} */
function processFile(file, { check, quoteMode }) {
  const manuscript = readManuscript(file)
  if (!manuscript) return 'failed'
  const { text, findings } = punctuation.normalizeDocument(manuscript.text, quoteMode)
  // Findings decide here, the text itself further down. A pause that stands alone inside quotes is
  // reported but kept, so a file can be touched under --check and clean in a writing run.
  if (check) {
    printFindings(findings, ({ line, column, type, message }) => `${file}:${line}:${column}: ${type}: ${message}`)
    return findings.length ? 'touched' : 'clean'
  }
  // Comparing the text also catches a change without a finding: mixed line breaks become one kind,
  // and the file is then rewritten with 0 issues.
  if (text === manuscript.text) return 'clean'
  // readManuscript has cut off the byte order mark, and the file would lose it if it were not put
  // back here.
  if (!replaceManuscript(file, manuscript.bom + text)) return 'failed'
  console.log(`${file}: normalized (${findings.length} issue${findings.length === 1 ? '' : 's'})`)
  return 'touched'
}

/**
 * The exit code.
 * @param {string[]} args
 */
function main(args) {
  const options = parseArguments(args)
  if (options === 'help') {
    console.log(USAGE)
    return 0
  }
  if ('error' in options) {
    console.error(`${options.error}\n${USAGE}`)
    return 2
  }
  // All files are processed before the exit code is chosen, so one failure does not stop the rest,
  // though it outranks touched and gives 2.
  const outcomes = options.files.map((file) => processFile(file, options))
  if (outcomes.includes('failed')) return 2
  const touched = outcomes.filter((outcome) => outcome === 'touched').length
  if (options.check) return touched ? 1 : 0
  console.log(`Done. Changed files: ${touched}`)
  return 0
}

module.exports = { ...punctuation, hasYamlFrontMatter, main }

if (require.main === module) process.exitCode = main(process.argv.slice(2))

// The findings of the two checkers, and their common command line.
const path = require('node:path')
const { readManuscript } = require('./files')

/**
 * @typedef {object} ProseFinding
 * @property {number} line
 * @property {number} column
 * @property {string} type
 * @property {'blocking' | 'advisory'} severity
 * @property {string} message
 * @property {string} excerpt
 */

const MAX_EXCERPT_CHARS = 80
const LINES_PER_WRITE = 1000

/** @param {string} text */
function compact(text) {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > MAX_EXCERPT_CHARS ? `${line.slice(0, MAX_EXCERPT_CHARS - 1)}…` : line
}

/** @param {string} type @param {ProseFinding['severity']} severity */
function findingsOf(type, severity) {
  /** @type {(line: number, column: number, message: string, passage: string) => ProseFinding} */
  return (line, column, message, passage) => ({ line, column, type, severity, message, excerpt: compact(passage) })
}

/** @param {string} text @param {number} index @param {number} before @param {number} after */
const around = (text, index, before, after) => text.slice(Math.max(0, index - before), index + after)

/**
 * Findings at one position keep the order of their rules.
 * @param {ProseFinding[][]} lists
 */
const inReadingOrder = (lists) => lists.flat().sort((a, b) => a.line - b.line || a.column - b.column)

/** @template T @param {T[]} findings @param {(finding: T) => string} format */
function printFindings(findings, format) {
  for (let from = 0; from < findings.length; from += LINES_PER_WRITE) {
    console.log(
      findings
        .slice(from, from + LINES_PER_WRITE)
        .map(format)
        .join('\n'),
    )
  }
}

/**
 * The exit code.
 * @param {string[]} files
 * @param {(text: string) => ProseFinding[]} scanDocument
 */
function runChecker(files, scanDocument) {
  if (!files.length) {
    console.error(`No files provided\nUsage: node ${path.basename(process.argv[1] ?? '')} <file...>`)
    return 2
  }
  let exitCode = 0
  for (const file of files) {
    const manuscript = readManuscript(file)
    if (!manuscript) exitCode = 2
    const findings = manuscript ? scanDocument(manuscript.text) : []
    printFindings(
      findings,
      ({ line, column, severity, type, message, excerpt }) =>
        `${file}:${line}:${column}: ${severity} ${type}: ${message} 「${excerpt}」`,
    )
    if (findings.some(({ severity }) => severity === 'blocking')) exitCode ||= 1
  }
  return exitCode
}

module.exports = { compact, findingsOf, around, inReadingOrder, printFindings, runChecker }

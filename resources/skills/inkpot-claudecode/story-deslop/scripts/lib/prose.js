// What counts as prose in a Markdown file: not its front matter, not its fences, and for some rules not its dialogue.

/** @typedef {{ number: number, text: string, trimmed: string }} Line */

const FRONT_MATTER_MAX_LINES = 40
// A speech of several paragraphs leaves its quotation open at the end of a line. An apostrophe opens none.
const QUOTED =
  /“[^”]*”?|‘[^’]*’?|「[^」]*」?|『[^』]*』?|〝[^〞〟]*[〞〟]?|﹁[^﹂]*﹂?|﹃[^﹄]*﹄?|｢[^｣]*｣?|["＂][^"＂]*["＂]?|(?<![a-z])'[^']*'/gi
const QUOTATION_MARKS = '“”‘’「」『』〝〞〟﹁﹂﹃﹄｢｣"＂\''

/** @param {string} text */
const splitLines = (text) => text.split(/\r?\n/)

/**
 * How many of the first lines are front matter.
 * @param {string[]} lines
 */
function frontMatterLength(lines) {
  const head = lines.slice(0, FRONT_MATTER_MAX_LINES).map((line) => line.trim())
  const closing = head.indexOf('---', 1)
  if (head[0] !== '---' || closing < 0) return 0
  return head.slice(1, closing).some((line) => /^[\p{L}\p{N}_-]+:/u.test(line)) ? closing + 1 : 0
}

/** @param {string[]} lines */
const hasYamlFrontMatter = (lines) => frontMatterLength(lines) > 0

/**
 * The run of backticks or tildes that makes a line a fence.
 * @param {string} trimmed
 */
const parseFenceMarker = (trimmed) => /^(`{3,}|~{3,})/.exec(trimmed)?.[0]

/**
 * The runs of lines between the fences.
 * @param {string} document
 * @param {(marker: string, opening: string) => boolean} closes
 */
function proseBlocks(document, closes) {
  const lines = splitLines(document)
  const skipped = frontMatterLength(lines)
  /** @type {Line[][]} */
  const blocks = [[]]
  let opening = ''
  for (const [index, text] of lines.entries()) {
    if (index < skipped) continue
    const trimmed = text.trim()
    const marker = parseFenceMarker(trimmed)
    if (opening) {
      if (marker && closes(marker, opening)) opening = ''
    } else if (marker) {
      opening = marker
      blocks.push([])
    } else blocks.at(-1)?.push({ number: index + 1, text, trimmed })
  }
  return blocks
}

/** @param {string} trimmed */
const isDivider = (trimmed) => /^(-{3,}|\*{3,}|_{3,}|[—─―═]{4,})$/.test(trimmed.replaceAll(' ', ''))

/**
 * A heading, a row of a table, an item of a list, a comment or a picture.
 * @param {string} trimmed
 */
const isStructural = (trimmed) => /^(#{1,6}(\s|$)|\||[-*+]\s|\d{1,3}\.\s|<!--|!\[)/.test(trimmed)

/** @param {string} text */
const stripQuoted = (text) => text.replace(QUOTED, '')

/** @param {string} text */
const isDialogueLike = (text) => stripQuoted(text) !== text

/**
 * Punctuation and blanks do not count.
 * @param {string} text
 */
const visibleLength = (text) => text.replace(/[^\p{L}\p{N}]+/gu, '').length

module.exports = {
  QUOTATION_MARKS,
  splitLines,
  frontMatterLength,
  hasYamlFrontMatter,
  parseFenceMarker,
  proseBlocks,
  isDivider,
  isStructural,
  stripQuoted,
  isDialogueLike,
  visibleLength,
}

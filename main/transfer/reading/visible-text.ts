// A page of an EPUB as its reader sees it, which is what an import makes chapters of.

import { COMMENTS, elements, replaceSpans, wholeSpans, withoutSpans } from '@shared/text/spans'
import MarkdownIt from 'markdown-it'
import { firstElement, type SectionRule } from './epub'
import { htmlToText } from './html-text'

const { unescapeAll } = new MarkdownIt().utils

/** The head, navigation, and the readings printed above characters. */
const UNREAD = elements('head|nav|rt|rp')
const HEADING = elements('h[1-6]')
const PARAGRAPH = /<p(?:\s[^<>]*)?(?<!\/)>(?:(?!<p[\s>])[\s\S])*?<\/p\s*>/gi
const LINK = { ...elements('a'), open: /<(a)\s[^<>]*\bhref\s*=[^<>]*(?<!\/)>/gi }
/** Latin, Greek and Cyrillic. */
const WESTERN = '!-;=?-~\\u00a1-\\u052f\\u1e00-\\u1fff'
/** Quotation marks and dashes that Chinese has, too: the letter beyond them tells. */
const SHARED_MARKS = '[\\u2010-\\u2027 ]{1,3}'
const WRAP_IN_WESTERN_TEXT = new RegExp(
  `(?<=[<>${WESTERN}]|[${WESTERN}]${SHARED_MARKS}) *\\n[ \\t]*(?=[<>${WESTERN}]|${SHARED_MARKS}[${WESTERN}])`,
  'g',
)
// Some converters put a whole chapter into one paragraph, line by line.
const WRAP_IN_SENTENCE = /(?<![\s。！？!?…⋯～~”’"＂」』〞〟﹂﹄｣]) *\n[ \t]*(?!\s)/g
const LINE_BREAK = /<br\b[^<>]*>/gi

/** `&ldquo;`, `&hellip;` and all other names of HTML, as the numbers that `htmlToText` reads. */
function numberNamedReferences(html: string): string {
  return html.replace(/&(?!nbsp;)[a-z][a-z\d]{1,31};/gi, (reference) => {
    const text = unescapeAll(reference)
    return text === reference ? reference : [...text].map((character) => `&#${character.codePointAt(0)};`).join('')
  })
}

/** A line that was only wrapped in the source goes on: after a blank in Western text, at once in Chinese. */
function unwrap(paragraph: string): string {
  return paragraph.replace(WRAP_IN_WESTERN_TEXT, ' ').replace(WRAP_IN_SENTENCE, '')
}

function visibleText(html: string): string {
  return htmlToText(
    // Many books set a chapter's number above its name.
    replaceSpans(html, HEADING, (heading) => `\n${heading.replace(LINE_BREAK, ' ').replaceAll('\n', ' ')}`)
      .replace(PARAGRAPH, unwrap)
      .replace(/<\/t[dh]\s*>/gi, ' ')
      .replace(/<\/(?:tr|d[dt]|pre|header|aside|figcaption)\s*>|<[ou]l\b[^<>]*>/gi, '\n'),
  )
}

/** Its last entry would pass for a chapter's heading, and take the preface as its text. */
function isTableOfContents(body: string, text: string, isHeading: (line: string) => boolean): boolean {
  const entries = wholeSpans(body, LINK).map(htmlToText)
  return entries.filter(isHeading).length > 1 && entries.join('').length > text.replace(/\s/g, '').length / 2
}

/**
 * The document's `title` is often the name of the book or of the file, and would end up in every chapter's text;
 * it counts only as a chapter heading that the page itself lacks.
 */
export function visibleSection(isHeading: (line: string) => boolean): SectionRule {
  return (source) => {
    const html = numberNamedReferences(source)
    const body = withoutSpans(withoutSpans(html, COMMENTS), UNREAD)
    const text = visibleText(body)
    if (!text || isTableOfContents(body, text, isHeading)) return ''
    const title = htmlToText(firstElement(html, 'title') ?? '')
    return isHeading(title) && !text.split('\n', 3).some(isHeading) ? `${title}\n${text}` : text
  }
}

// A page as its tags, for rules that are told in terms of tags and the text behind them. Every character is read once,
// however broken the page is: these pages come from outside, and the host has other work.

export interface Tag {
  /** In lower case. */
  name: string
  isClosing: boolean
  attributes: Readonly<Record<string, string>>
  start: number
  end: number
}

export interface Page {
  source: string
  tags: readonly Tag[]
}

/** Elements whose content is no text of the page. */
export const RAW_TEXT = /^(?:script|style)$/

/** Behind the `>` that ends a tag; -1 when it never ends. */
function tagEnd(html: string, from: number): number {
  const stop = />|=\s*(["'])/g
  stop.lastIndex = from
  for (let found = stop.exec(html); found; found = stop.exec(html)) {
    if (!found[1]) return stop.lastIndex
    const closing = html.indexOf(found[1], stop.lastIndex)
    if (closing < 0) return -1
    stop.lastIndex = closing + 1
  }
  return -1
}

function readAttributes(text: string): Record<string, string> {
  const attributes: Record<string, string> = {}
  for (const [, name, double, single] of text.matchAll(/(?<![\w:-])([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g)) {
    attributes[name!.toLowerCase()] ??= double ?? single ?? ''
  }
  return attributes
}

/** The tags in their order, without those that stand in scripts, styles and comments. A comment is a tag "!--". */
export function readTags(html: string): Tag[] {
  const tags: Tag[] = []
  const opening = /<(\/?)(!--|[a-z!?][\w:-]*)/gi
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    const [mark, slash, word] = found
    const name = word!.toLowerCase()
    const end = name === '!--' ? html.indexOf('-->', opening.lastIndex) + 3 : tagEnd(html, opening.lastIndex)
    if (end <= found.index) break
    const attributes = slash || name === '!--' ? {} : readAttributes(html.slice(found.index + mark.length, end - 1))
    tags.push({ name, isClosing: Boolean(slash), attributes, start: found.index, end })
    opening.lastIndex = end
    if (slash || !RAW_TEXT.test(name)) continue
    const closing = new RegExp(`</${name}`, 'gi')
    closing.lastIndex = end
    const closed = closing.exec(html)
    if (!closed) break
    opening.lastIndex = closed.index
  }
  return tags
}

export const readPage = (source: string): Page => ({ source, tags: readTags(source) })

type Wanted = (tag: Tag) => boolean

export const named =
  (name: string): Wanted =>
  (tag) =>
    tag.name === name

export const withClass =
  (...parts: string[]): Wanted =>
  ({ attributes }) =>
    parts.some((part) => attributes.class?.includes(part))

export const both =
  (first: Wanted, second: Wanted): Wanted =>
  (tag) =>
    first(tag) && second(tag)

/**
 * The HTML behind each opening tag that `wanted` picks, up to the next closing tag of `closings`, or of any name. With
 * several conditions it is what follows the last of them, each met behind the one before. Pieces never overlap.
 */
export function* contents({ source, tags }: Page, wanted: Wanted | Wanted[], ...closings: string[]) {
  const steps = [wanted].flat()
  let step = 0
  let opening: Tag | undefined
  for (const tag of tags) {
    if (opening) {
      if (!tag.isClosing || (closings.length > 0 && !closings.includes(tag.name))) continue
      yield { tag: opening, html: source.slice(opening.end, tag.start) }
      opening = undefined
      step = 0
    } else if (!tag.isClosing && steps[step]!(tag)) {
      if (++step === steps.length) opening = tag
    }
  }
}

export function firstContent(page: Page, wanted: Wanted | Wanted[], ...closings: string[]): string | undefined {
  for (const { html } of contents(page, wanted, ...closings)) return html
  return undefined
}

export const openingTags = ({ tags }: Page, wanted: Wanted) => tags.filter((tag) => !tag.isClosing && wanted(tag))

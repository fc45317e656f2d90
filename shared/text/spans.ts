// A pattern such as `<a>[\s\S]*?</a>` reads the rest of the text again for every `<a>` that is never closed.

export interface SpanKind {
  /** With the flag g. */
  open: RegExp
  /** The source of the pattern that ends the span; it may give only a few different ones. */
  close(opening: RegExpExecArray): string
}

export interface Span {
  start: number
  end: number
  inner: string
}

/** Elements with content, of the names given as `a|b`, under any prefix. */
export function elements(names: string): SpanKind {
  return {
    open: new RegExp(`<(?:\\w+:)?(${names})(?:\\s[^<>]*)?(?<!/)>`, 'gi'),
    close: ([, name = '']) => `</(?:\\w+:)?${name.toLowerCase()}\\s*>`,
  }
}

export const COMMENTS: SpanKind = { open: /<!--/g, close: () => '-->' }

export function* spansOf(text: string, kind: SpanKind): Generator<Span> {
  const open = new RegExp(kind.open)
  const closers = new Map<string, RegExp | null>()
  for (let opening = open.exec(text); opening; opening = open.exec(text)) {
    const source = kind.close(opening)
    if (!closers.has(source)) closers.set(source, new RegExp(source, 'gi'))
    const closer = closers.get(source)
    if (!closer) continue
    closer.lastIndex = open.lastIndex
    const closing = closer.exec(text)
    if (!closing) {
      closers.set(source, null)
      continue
    }
    yield { start: opening.index, end: closer.lastIndex, inner: text.slice(open.lastIndex, closing.index) }
    open.lastIndex = closer.lastIndex
  }
}

export function replaceSpans(text: string, kind: SpanKind, textOf: (whole: string, inner: string) => string): string {
  let result = ''
  let position = 0
  for (const { start, end, inner } of spansOf(text, kind)) {
    result += text.slice(position, start) + textOf(text.slice(start, end), inner)
    position = end
  }
  return result + text.slice(position)
}

export const withoutSpans = (text: string, kind: SpanKind) => replaceSpans(text, kind, () => '')

export const wholeSpans = (text: string, kind: SpanKind) =>
  Array.from(spansOf(text, kind), ({ start, end }) => text.slice(start, end))

// Reads the body of a script split or storyboard back as the Markdown or plain text that it was made from.
import { decodeEntities, htmlTablesToMarkdown, isRichTextDocument } from './plain-text'

const TAG = /(<\/?[a-z][^<>]*>)/i
const INLINE_MARKS = new Map([
  ['strong', '**'],
  ['b', '**'],
  ['em', '*'],
  ['i', '*'],
  ['s', '~~'],
  ['code', '`'],
])
const CONTAINERS = new Set(['ul', 'ol', 'li', 'blockquote', 'pre'])

/** An open element whose lines get a prefix or a frame once it closes. */
interface Container {
  name: string
  text: string
  /** Of a list: the number of its next item. */
  next: number
  /** Of a code block. */
  language: string
}

function openContainer(name: string, tag = ''): Container {
  return { name, text: '', next: Number(/\bstart="(\d+)"/.exec(tag)?.[1] ?? 1), language: '' }
}

function closeContainer({ name, text, language }: Container, parent: Container): void {
  const body = text.trimEnd()
  if (parent.text && !parent.text.endsWith('\n')) parent.text += '\n'
  if (name === 'li') {
    const marker = parent.name === 'ol' ? `${parent.next++}. ` : '- '
    parent.text += `${marker}${body.replace(/\n(?=.)/g, `\n${' '.repeat(marker.length)}`)}\n`
  } else if (name === 'pre') {
    parent.text += `\`\`\`${language}\n${text.replace(/\n$/, '')}\n\`\`\`\n`
  } else {
    // The empty line keeps the next paragraph out of the list or quote.
    parent.text += `${name === 'blockquote' ? body.replace(/^/gm, '> ') : body}\n${parent.name === 'li' ? '' : '\n'}`
  }
}

function markdownOfTag(name: string, closes: boolean, before: string): string {
  if (name === 'br') return '\n'
  if (name === 'hr') return '\n---\n'
  if (name === 'p' || name === 'div') return closes ? '\n' : ''
  if (!/^h[1-6]$/.test(name)) return INLINE_MARKS.get(name) ?? ''
  if (closes) return '\n'
  return `${before && !before.endsWith('\n\n') ? '\n' : ''}${'#'.repeat(Number(name[1]))} `
}

export function getScriptSplitTextFromEditorContent(content: unknown): string {
  const body = typeof content === 'string' ? content.trim() : ''
  if (!isRichTextDocument(body)) return body
  const parents: Container[] = []
  let current = openContainer('')
  for (const [index, piece] of htmlTablesToMarkdown(body).split(TAG).entries()) {
    const name = index % 2 === 1 ? (/\w+/.exec(piece)?.[0].toLowerCase() ?? '') : ''
    const closes = piece.startsWith('</')
    if (!name) {
      if (piece !== '\n' || current.name === 'pre') current.text += piece
    } else if (CONTAINERS.has(name) && !closes) {
      parents.push(current)
      current = openContainer(name, piece)
    } else if (name === current.name) {
      const closed = current
      current = parents.pop()!
      closeContainer(closed, current)
    } else if (current.name === 'pre' && name === 'code') {
      current.language ||= /\blanguage-([\w+-]+)/.exec(piece)?.[1] ?? ''
    } else {
      current.text += markdownOfTag(name, closes, current.text)
    }
  }
  const text = [...parents, current].map((container) => container.text).join('')
  return decodeEntities(text).replaceAll('\r', '').trim()
}

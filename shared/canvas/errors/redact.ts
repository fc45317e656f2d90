const CANVAS_NODE_ERROR_MAX_LENGTH = 600

const CREDENTIAL_NAME =
  'authorization|cookie|password|x-api-key|api[-_ ]?key|(?:access[-_ ]?|refresh[-_ ]?)?token|secret|signature'
const CREDENTIAL_VALUE = String.raw`"[^"]*"|'[^']*'|(?:(?:bearer|basic)\s+)?[^\s,;}]+`

const RULES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/data:(?:image|video|audio)\/[\w.+-]+;base64,[\w+/=-]*/gi, '[media-data]'],
  [/https?:\/\/\S+/gi, '[url]'],
  [/\bsk-[\w-]+/gi, '[key]'],
  [new RegExp(`(?<![A-Za-z\\d])(${CREDENTIAL_NAME})["']?\\s*[:=]\\s*(?:${CREDENTIAL_VALUE})`, 'gi'), '$1=[redacted]'],
  [/(?:\r?\n[^\S\r\n]*at\s[^\r\n]*)+/g, ''],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is removed.
  [/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, ''],
]

/** What the canvas may see of a text: no media, addresses, keys or stack traces. A second pass changes nothing. */
export function redactCanvasText(text: string): string {
  return RULES.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text).trim()
}

export function sanitizeCanvasNodeErrorText(value: string, fallback: string): string {
  return (redactCanvasText(value) || fallback).slice(0, CANVAS_NODE_ERROR_MAX_LENGTH)
}

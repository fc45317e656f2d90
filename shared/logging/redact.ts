export const REDACTED = '[REDACTED]'

const DEFAULT_MAX_LENGTH = 16_384
const SHORTEST_KNOWN_SECRET = 6

/** Group 1 of every rule is what stays; the rest of the match is the secret. The order matters. */
const CREDENTIAL_RULES = [
  /(sessionid(?:_ss)?["']?\s*[:=]\s*["']?)[^"'\s;,}]+/gi,
  /(sid_(?:guard|tt)=)[^;\s]+/gi,
  /(cookie["']?\s*[:=]\s*["'])[^"']+(?=["'])/gi,
  /(authorization["']?\s*[:=]\s*(?:["']\s*)?(?:(?:bearer|basic)\s+)?)[^\s,;"']+/gi,
  /(api[_-]?key["']?\s*[:=]\s*["'])[^"']+(?=["'])/gi,
  /(token["']?\s*[:=]\s*["'])[^"']+(?=["'])/gi,
  /(x-vq-canvas-(?:source-)?token["']?\s*[:=]\s*["']?)[^"'\s,;}]+/gi,
  /(sign["']?\s*[:=]\s*["'])[^"']+(?=["'])/gi,
]

/** Providers echo secrets in shapes of their own: in prose, in addresses, and as JSON inside a JSON text. */
const ECHO_RULES = [
  /((?:password|secret)["']?\s*[:=]\s*(["']))(?:\\.|(?!\2)[^\\\n])+/gi,
  /((?:password|secret|token|api[_-]?key|authorization|cookie)\\+"\s*:\s*\\+")[^"\\]+/gi,
  /((?:password|secret|api[_-]?key|(?:access|refresh|config)[_-]?token)\s*[:=]\s*)[^\s,;&"'\\}]+/gi,
  /([?&][\w-]{0,32}(?:signature|sign|sig|token|credential|key|keyid|-ak)=)[^&#\s"'\\]+/gi,
  /(:\/\/[^\s/:@"']{1,256}:)[^\s/@"']{1,256}(?=@)/g,
  /(\bbearer\s+)[\w.~+/=-]{12,}/gi,
  /(^|[^\w-])eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]*/g,
  /(^|[^\w-])sk-[\w-]{12,}/g,
  /(data:[\w.+/-]{1,80};base64,)[\w+/=-]+/gi,
]

const RULES = [...CREDENTIAL_RULES, ...ECHO_RULES]

/** A text that is safe to log or show. It is cut last, so a secret that straddles the cut is still recognised. */
export function sanitizeLog(text: string, maxLength = DEFAULT_MAX_LENGTH): string {
  return RULES.reduce((result, rule) => result.replace(rule, `$1${REDACTED}`), text).slice(0, maxLength)
}

/** For a secret that is known and has no shape that a rule could recognise. A very short one may be any word. */
export function withoutSecret(text: string, secret = '', shortest = SHORTEST_KNOWN_SECRET): string {
  return secret.length < shortest ? text : text.replaceAll(secret, REDACTED)
}

// Replies whose fenced code is highlighted and can be copied. Apart from the plain reply, since it loads a highlighter.
import { escapeHtml } from '@shared/text/editor-html'
import hljs from 'highlight.js/lib/core'
import css from 'highlight.js/lib/languages/css'
import javascript from 'highlight.js/lib/languages/javascript'
import json from 'highlight.js/lib/languages/json'
import markdown from 'highlight.js/lib/languages/markdown'
import python from 'highlight.js/lib/languages/python'
import typescript from 'highlight.js/lib/languages/typescript'
import xml from 'highlight.js/lib/languages/xml'
import { createReplyRenderer, REPLY_PROFILE } from './reply'

for (const [name, language] of Object.entries({ css, javascript, json, markdown, python, typescript, xml })) {
  hljs.registerLanguage(name, language)
}

const KNOWN_LANGUAGES = new Set('js javascript ts typescript py python json html xml css md markdown'.split(' '))
/** A stream may end between the halves of a character, and half of one cannot be URL-encoded. */
const LONE_SURROGATE = /\p{Surrogate}/gu

function codeBlock(fenced: string, named: string): string {
  const code = fenced.replace(/\n$/, '').replace(LONE_SURROGATE, '')
  const language = KNOWN_LANGUAGES.has(named) ? named : undefined
  const { value } = language ? hljs.highlight(code, { language }) : hljs.highlightAuto(code)
  const button = `<button class="code-copy-btn" data-code="${escapeHtml(encodeURIComponent(code))}">复制</button>`
  const head = `<div class="code-head"><span>${language ?? 'code'}</span>${button}</div>`
  return `<div class="code-block">${head}<pre><code>${value}</code></pre></div>`
}

export const renderReplyWithCode = createReplyRenderer({
  tags: [...REPLY_PROFILE.tags, 'div', 'button'],
  attributes: [...REPLY_PROFILE.attributes, 'data-code'],
  codeBlock,
})

import DOMPurify from 'dompurify'
import MarkdownIt from 'markdown-it'
import cjkFriendly from 'markdown-it-cjk-friendly'
import taskLists from 'markdown-it-task-lists'

const OUTSIDE_ADDRESS = /^(?:https?:|mailto:)/i

const markdown = new MarkdownIt({ html: false, linkify: true, breaks: true }).use(cjkFriendly).use(taskLists)
markdown.validateLink = (address) => OUTSIDE_ADDRESS.test(address)

/** Safe HTML of a document by a model, a feed or the author. Raw HTML in it is shown as text. */
export function renderMarkdown(text: string): string {
  return DOMPurify.sanitize(markdown.render(text))
}

import MarkdownIt from 'markdown-it'
import cjkFriendly from 'markdown-it-cjk-friendly'
import taskLists from 'markdown-it-task-lists'

const OUTSIDE_ADDRESS = /^(?:https?:|mailto:)/i

/** Raw HTML is text to it. What is put into a page as HTML passes a sanitizer besides. */
export const markdown = new MarkdownIt({ html: false, linkify: true, breaks: true }).use(cjkFriendly).use(taskLists)
markdown.validateLink = (address) => OUTSIDE_ADDRESS.test(address)

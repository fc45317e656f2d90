import { type MarkdownProfile, renderWithProfile } from './render'

const MARKDOWN_RENDER_CACHE_LIMIT = 160

export const REPLY_PROFILE: MarkdownProfile = {
  tags: 'p br strong em code pre ul ol li blockquote h1 h2 h3 h4 h5 h6 table thead tbody tr th td a span del hr'.split(
    ' ',
  ),
  attributes: ['class', 'href', 'target', 'rel'],
}

/** A partial text never comes again, so it does not enter the cache. */
export type ReplyRenderer = (text: string, isPartial?: boolean) => string

export function createReplyRenderer(profile: MarkdownProfile): ReplyRenderer {
  /** In the order of last use. */
  const cache = new Map<string, string>()
  return (text, isPartial = false) => {
    const html = cache.get(text) ?? renderWithProfile(text, profile)
    if (isPartial) return html
    cache.delete(text)
    cache.set(text, html)
    const [oldest = ''] = cache.keys()
    if (cache.size > MARKDOWN_RENDER_CACHE_LIMIT) cache.delete(oldest)
    return html
  }
}

export const renderReply = createReplyRenderer(REPLY_PROFILE)

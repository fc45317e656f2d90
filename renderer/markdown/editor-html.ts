import { serializeStoryboardMarkdown } from '@shared/markdown/storyboard-html'
import { renderMarkdown } from './render'

export const serializeStoryboardMarkdownToHtml = (markdown: string) =>
  serializeStoryboardMarkdown(markdown, renderMarkdown)

/*
 * Binds the shared storyboard serializer to this folder's Markdown renderer.
 */
import { serializeStoryboardMarkdown } from '@shared/storyboard/editor-html'
import { renderMarkdown } from './render'

export const serializeStoryboardMarkdownToHtml = (markdown: string) =>
  serializeStoryboardMarkdown(markdown, renderMarkdown)

// The formal text of a team's project, as machine and cloud compare it.
import { isRichTextDocument } from '@shared/text/plain-text'
import { type SpanKind, withoutSpans } from '@shared/text/spans'
import { asText } from '@shared/values'
import { payloadRecord, type WorkspaceCloudEntity } from './entities'
import type { CanonicalChapterManifest } from './outcomes'

const UNREAD: SpanKind = { open: /<(style|script)\b[^>]*>/gi, close: ([, name = '']) => `</${name.toLowerCase()}\\s*>` }
const TAGS: [RegExp, string][] = [
  [/<br\b[^>]*>|<\/(?:p|div|h[1-6]|blockquote)\s*>/gi, '\n'],
  [/<li\b[^>]*>/gi, '- '],
  [/<\/li\s*>/gi, '\n'],
  [/<[^>]+>/g, ''],
]
const ENTITIES: [RegExp, string][] = [
  [/&nbsp;/gi, ' '],
  [/&amp;/gi, '&'],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&quot;/gi, '"'],
  [/&#39;/gi, "'"],
]

/** Behind the last ">" no tag ends, and for every "<" there the rest would be read again. */
function replaceTags(html: string, tag: RegExp, text: string): string {
  const end = html.lastIndexOf('>') + 1
  return html.slice(0, end).replace(tag, text) + html.slice(end)
}

function withoutTags(html: string): string {
  const text = TAGS.reduce((result, [tag, character]) => replaceTags(result, tag, character), html)
  return ENTITIES.reduce((result, [entity, character]) => result.replace(entity, character), text)
}

/** Only to tell an empty body. */
export function canonicalChapterPlainText(content: unknown): string {
  const body = asText(content)
  const markup = body.slice(0, body.lastIndexOf('>') + 1)
  return replaceTags(withoutSpans(markup, UNREAD) + body.slice(markup.length), /<[^>]+>/g, ' ')
    .replace(/&nbsp;|&#160;/gi, ' ')
    .replace(/&lt;/gi, '<')
    .replace(/&gt;/gi, '>')
    .replace(/&amp;/gi, '&')
    .replace(/\s/g, '')
}

/** Blanks and line breaks count. The cloud counts the same way, unlike the word count of the editor. */
export function canonicalChapterCharacterCount(content: unknown): number {
  const body = asText(content).trim()
  const text = isRichTextDocument(body) ? withoutTags(body) : body
  return text
    .replace(/\r/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim().length
}

const wordsOf = (chapters: Iterable<WorkspaceCloudEntity>) =>
  [...chapters].reduce((sum, chapter) => sum + canonicalChapterCharacterCount(payloadRecord(chapter)?.content), 0)

/** Whether the cloud has every chapter as it is here, and no other. */
export function verifyCanonicalChapterManifest(
  localEntities: readonly WorkspaceCloudEntity[],
  remoteEntities: readonly WorkspaceCloudEntity[],
): CanonicalChapterManifest {
  const chaptersOf = (entities: readonly WorkspaceCloudEntity[]) =>
    new Map(
      entities
        .filter(({ entityType, deleted }) => entityType === 'chapter' && !deleted)
        .map((entity) => [entity.entityId, entity]),
    )
  const local = chaptersOf(localEntities)
  const remote = chaptersOf(remoteEntities)
  const common = [...local.values()].filter(({ entityId }) => remote.has(entityId))
  const missingCount = local.size - common.length
  const changedCount = common.filter(
    ({ entityId, payloadHash }) => remote.get(entityId)?.payloadHash !== payloadHash,
  ).length
  const extraCount = remote.size - common.length
  return {
    verified: missingCount + changedCount + extraCount === 0,
    localChapterCount: local.size,
    localWordCount: wordsOf(local.values()),
    remoteChapterCount: remote.size,
    remoteWordCount: wordsOf(remote.values()),
    missingCount,
    changedCount,
    extraCount,
  }
}

import { asRecord, isRecord } from '@shared/values'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'
import { publishedChapter } from './local-drafts'
import type { ChapterDraftRecord } from './records'
import { isRevision } from './records'

export const chapterPath = (chapterId: string, rest = '') =>
  `/api/vq-web/chapters/${encodeURIComponent(chapterId)}${rest}`

/** Reads a chapter as the backend holds it, and learns whether it ever held the draft. */
export const createChapterReads =
  ({ request, queryString, dataOf }: WebContext) =>
  async (projectId: string, chapterId: string, draft?: ChapterDraftRecord, fence?: Fence) => {
    const query = queryString({
      projectId,
      draftHash: draft?.draftHash,
      draftRevision: draft?.basePublishedRevision,
    })
    const answer = await request(chapterPath(chapterId, `?${query}`), 'GET', undefined, projectId, fence)
    const data = dataOf(answer.data)
    const { publishedRevision, publishedContent, wasDraftPublished, ...record } = asRecord(data)
    return {
      answer,
      record: answer.ok && isRecord(data) ? record : undefined,
      published: answer.ok ? publishedChapter(data) : undefined,
      /** Of a chapter that the backend does not have: the last revision of its text. */
      lastRevision: !answer.ok && isRevision(publishedRevision) ? publishedRevision : undefined,
      /** The draft was saved, and the text has been rewritten since. */
      wasDraftPublished: wasDraftPublished === true,
    }
  }

export type ReadChapter = ReturnType<typeof createChapterReads>

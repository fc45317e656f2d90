/*
 * Gives the page its screenplay documents and assistant sessions, and joins them with the members
 * for reviews, corpus and skills. Reads and removals are described by a path, fields and needed
 * names and handed to shared helpers. Saving posts directly and shapes the answer itself.
 */
import { trimmedText } from '@shared/values'
import { answerTo } from './core/actions'
import type { WebContext } from './core/context'
import { createReads } from './core/reads'
import { createCorpusMembers } from './corpus'
import type { WebMembers } from './members'
import { createReviewMembers } from './reviews'
import { createSkillMembers } from './skills'

const category = 'screenplay_artifact'
/**
 * Shared by reading and deleting, so both address a document in the same way and need the same two
 * fields.
 */
const DOCUMENT = { path: '/documents/:artifactId', needs: ['projectId', 'artifactId'] }

/** What the AI has written for a screenplay, and the conversations of the chapter assistant. */
function createDocumentMembers(context: WebContext) {
  const { request, required } = context
  const { read, remove } = createReads(context)

  return {
    listScreenplayArtifacts: ({ projectId, kind }) =>
      read({ path: '/documents', fields: { category, projectId, kind }, needs: ['projectId'] }),
    getScreenplayArtifact: (projectId, artifactId) =>
      read({ ...DOCUMENT, fields: { category, projectId, artifactId } }, { orNull: true }),
    async saveScreenplayArtifact(payload) {
      const projectId = trimmedText(payload.projectId) || undefined
      // The document stays nested under `payload`, beside the category, so its own fields cannot
      // replace that.
      const answer = await request('/api/vq-web/documents', 'POST', { category, payload }, projectId)
      return answerTo<'saveScreenplayArtifact'>(context, answer)
    },
    deleteScreenplayArtifact: ({ projectId, artifactId }) =>
      remove({ ...DOCUMENT, fields: { category, projectId, artifactId } }),

    listSessions: (projectId) => read({ path: '/sessions', fields: { projectId }, needs: ['projectId'] }),
    loadSession: (sessionId) => read({ path: '/sessions/:sessionId', fields: { sessionId }, needs: ['sessionId'] }),
    async saveSession(session) {
      const [id, projectId] = [trimmedText(session.id), trimmedText(session.projectId)]
      // With both missing, 'id' is the one named; 'projectId' is named only when the id is there.
      if (!id || !projectId) return required(id ? 'projectId' : 'id')
      // The trimmed values come after the session and replace its own, so ' s1 ' is stored as
      // 's1'.
      const answer = await request('/api/vq-web/sessions', 'POST', { ...session, id, projectId }, projectId)
      return answerTo<'saveSession'>(context, answer)
    },
    deleteSession: (sessionId) => remove({ path: '/sessions/:sessionId', fields: { sessionId }, needs: ['sessionId'] }),
  } satisfies WebMembers
}

export function createKnowledgeMembers(context: WebContext) {
  // On equal names a later set would replace an earlier one, so names must differ between the
  // four.
  return {
    ...createDocumentMembers(context),
    ...createReviewMembers(context),
    ...createCorpusMembers(context),
    ...createSkillMembers(context),
  } satisfies WebMembers
}

import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import { createStateBackfill } from '@main/story-state/backfill'
import { withoutClosed } from '@main/story-state/closed-threads'
import type { ExtractingModel } from '@main/story-state/extraction'
import { createHeldDrafts } from '@main/story-state/held-drafts'
import { createPostGenerationPipelines } from '@main/story-state/pipeline'
import { buildStoryStateContext } from '@main/story-state/read'
import { readCast } from '@main/workspace/cast'
import type { WorkspaceStore } from '@main/workspace/store'
import { createEmbedder } from './embeddings'
import { createContextEnrichment } from './enrichment'
import { createKnowledgeRetrieval } from './retrieval'
import { createDocumentCollector, mergeSkillReferenceKnowledge } from './run-record'
import { createSegmentIndex } from './segment-index'

interface Dependencies {
  workspace: Pick<
    WorkspaceStore,
    'ensureWorkspaceDb' | 'getWorkspaceDbIfInitialized' | 'getLatestKnowledge' | 'flushMutations' | 'steps'
  >
  model: ExtractingModel
  channels: Pick<HostChannels, 'broadcast'>
}

/** What a project knows, and where its story stands. */
export function createKnowledge({ workspace, model, channels }: Dependencies) {
  const { ensureWorkspaceDb: openDatabase, flushMutations } = workspace
  const embedTexts = createEmbedder(openDatabase)
  const { indexReferenceNovel, ...chapterSegments } = createSegmentIndex(openDatabase, embedTexts)

  function castOf(projectId: string) {
    const db = workspace.getWorkspaceDbIfInitialized()
    return db ? readCast(db, projectId) : []
  }

  const port: KnowledgePort = {
    retrieveKnowledgeContext: createKnowledgeRetrieval(workspace.getLatestKnowledge, castOf),
    enrichTaskContextForGeneration: createContextEnrichment(openDatabase, embedTexts),
    mergeSkillReferenceKnowledge,
    createDocumentCollector,
    untilHeld: createHeldDrafts(workspace),
    ...createPostGenerationPipelines({ openDatabase, model, channels, ...chapterSegments }),
    async readStoryState(projectId) {
      const db = await openDatabase()
      const state = withoutClosed(db, projectId, buildStoryStateContext(db, projectId))
      // What is repeated of them is many times as long as all the rest, and only requests ask for it.
      return { ...state, untoldChapters: state.untoldChapters.map((each) => ({ ...each, repeated: undefined })) }
    },
    backfillProjectStateFromChapters: createStateBackfill({ openDatabase, model, flushMutations }),
  }
  return { ...port, indexReferenceNovel }
}

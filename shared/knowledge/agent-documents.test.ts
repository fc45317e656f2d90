import { aKnowledgeDocument } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { withRightfulKey } from './agent-documents'

const own = { projectId: 'p1', metadata: { documentKey: 'k', referenceWorkId: 'w1', agentTask: 'chapter-assistant' } }

test.each([
  ['a document of a run on the same work', own, 'k'],
  ['a document of another project', { ...own, projectId: 'p2' }, 'agent::p1::w1::笔记'],
  [
    'a document of another work',
    { ...own, metadata: { ...own.metadata, referenceWorkId: 'w2' } },
    'agent::p1::w1::笔记',
  ],
  ["the author's own", { ...own, metadata: { documentKey: 'k', referenceWorkId: 'w1' } }, 'agent::p1::w1::笔记'],
])('a key that the model has chosen and that belongs to %s', (_, holder, documentKey) => {
  const saved = aKnowledgeDocument({ ...own, title: '笔记' })
  expect(withRightfulKey(saved, [aKnowledgeDocument(holder)]).metadata.documentKey).toBe(documentKey)
})

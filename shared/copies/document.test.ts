import { aKnowledgeDocument } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { copyDocument } from './document'

test.each([
  ['agent::p1::w1::审计', 'p2', 'agent::p2::w1::审计'],
  ['long-text::k1', 'p2', 'p2::long-text::k1'],
  ['long-text::k1', 'p1', 'long-text::k1'],
])('a run finds what it has to replace under %s in %s, and nothing of the original', (documentKey, projectId, key) => {
  const document = aKnowledgeDocument({ projectId: 'p1', metadata: { documentKey } })
  expect(copyDocument(document, new Map([['p1', projectId]]))).toMatchObject({
    projectId,
    metadata: { documentKey: key },
  })
})

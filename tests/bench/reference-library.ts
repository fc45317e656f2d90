// The library of reference works, as its page builds it after every change of a document.
import { buildReferenceAssetLibraries } from '@shared/knowledge/asset-library'
import { buildKnowledgeCenterState } from '@shared/knowledge/center'
import { createReferenceLibrary } from '@shared/testing/reference-library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

type Library = ReturnType<typeof createReferenceLibrary>

function build({ referenceWorks, knowledgeDocuments }: Library): Promise<number> {
  return timed(() =>
    buildReferenceAssetLibraries(referenceWorks, buildKnowledgeCenterState(knowledgeDocuments).documents),
  )
}

/** Documents that were seen before are recognised, so a first build needs new ones. */
const copyOf = ({ referenceWorks, knowledgeDocuments }: Library): Library => ({
  referenceWorks,
  knowledgeDocuments: knowledgeDocuments.map((document) => ({ ...document })),
})

const withOneChanged = ({ referenceWorks, knowledgeDocuments }: Library): Library => ({
  referenceWorks,
  knowledgeDocuments: knowledgeDocuments.with(7, { ...knowledgeDocuments[7]! }),
})

export async function measureReferenceLibrary(): Promise<Figure[]> {
  const whole = createReferenceLibrary()
  const half = createReferenceLibrary({ works: 25 })
  const first = await sideBySide(11, { measured: () => build(copyOf(whole)), reference: () => build(copyOf(half)) })
  const again = await sideBySide(11, {
    measured: () => build(withOneChanged(whole)),
    reference: () => build(withOneChanged(half)),
  })
  return [
    { name: 'The library of 10,000 documents in 50 works', ...first, against: 'for 5,000 in 25', atMost: 2.5 },
    { name: '  again, when one document has changed', ...again, against: 'for 5,000 in 25', atMost: 2.5 },
  ]
}

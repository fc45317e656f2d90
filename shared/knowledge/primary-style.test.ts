import { aKnowledgeDocument } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { isReferenceWorkAllowedAsPrimaryStyle } from './primary-style'
import { IMPORT_OVERVIEW, normalizeReferenceWorks } from './reference-works'

test.each([
  ['of the import', { overview: IMPORT_OVERVIEW, characterCount: 9000 }, false],
  ['of the style', { overview: IMPORT_OVERVIEW, sentenceStyle: '短句为主' }, true],
])('the analysis %s', (_name, analysis, allowed) => {
  const [work] = normalizeReferenceWorks([{ id: 'w1', title: '官船', metadata: { importedOnly: false }, analysis }])
  expect(isReferenceWorkAllowedAsPrimaryStyle(work!, { isShortDramaProject: false })).toBe(allowed)
})

const SCRIPT = { sourceForm: 'screenplay' }

test.each([
  ['a fingerprinted novel for a novel', { hasFingerprint: true, importedOnly: true }, false, null, {}, true],
  ['a fingerprinted novel for a drama', { hasFingerprint: true }, true, null, {}, false],
  ['a summarized novel', {}, false, 'reference-summary', {}, true],
  ['a summarized novel that counts as only imported', { importedOnly: true }, false, 'reference-summary', {}, false],
  ['a summarized script', SCRIPT, true, 'reference-summary', {}, false],
  ['a script with a contract', SCRIPT, true, 'reference-contract', {}, true],
  ['a script with a partial contract', SCRIPT, true, 'reference-contract', { deconstructionPass: 'chunk-pass' }, false],
  ['a script with a plot-only contract', SCRIPT, true, 'reference-contract', { plotOnly: true }, false],
] as const)('%s', (_name, metadata, isShortDramaProject, sourceType, ofDocument, allowed) => {
  const work = { id: 'w1', title: '官船', source: '', notes: '', fileName: '', metadata }
  const knowledgeDocuments = sourceType
    ? [aKnowledgeDocument({ sourceType, metadata: { referenceWorkId: 'w1', ...ofDocument } })]
    : []
  expect(isReferenceWorkAllowedAsPrimaryStyle(work, { isShortDramaProject, knowledgeDocuments })).toBe(allowed)
})

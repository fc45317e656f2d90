/*
 * Pins the names under which canvas data is stored, with fixed expected values. The data is found
 * again by computing its name, so a changed result here means that existing folders and partitions
 * are no longer found.
 */
import { expect, test } from 'vitest'
import {
  legacyVqCanvasImportSegment,
  stableVqCanvasLegacySessionPartition,
  stableVqCanvasLegacyUserId,
  stableVqCanvasSessionPartition,
  stableVqCanvasUserId,
  vqCanvasImportSegment,
  windowsReservedPathSegment,
} from './scope-storage'

test('names of stored canvas data never change', () => {
  const root = '/data/tidewren-canvas'
  const scope = { projectId: 'p1', chapterId: 'c1' }
  expect(stableVqCanvasUserId(root, scope)).toBe('12a12eed-2fc7-4b41-b83f-a81ec06dfbdf')
  expect(stableVqCanvasLegacyUserId(root, scope)).toBe('c1d241a8-8d84-4166-98e7-b92a071bb314')
  expect(stableVqCanvasSessionPartition(scope)).toBe('persist:vq-canvas-8372688df868964d0c516dc77a1437ce')
  expect(stableVqCanvasLegacySessionPartition(scope)).toBe('persist:vq-canvas-7d244282dc4006531fff94967a0ec6b2')
  // The capital C alone fails the plain pattern, so this value is hashed.
  expect(vqCanvasImportSegment('Chapter-1', 'project')).toBe(
    'vq-sha256-project-4c8620478e9cbdc314d38f88be591413413345b039631bb172cfa183f29d2ccc',
  )
})

test('only a plain name is its own import segment', () => {
  expect(vqCanvasImportSegment('chapter-1', 'image')).toBe('chapter-1')
  // 121 letters are one more than the pattern allows, and a value with the prefix of hashed names
  // could pass for one.
  for (const value of ['con', 'com1', 'a.png', '..', '', 'a'.repeat(121), 'vq-sha256-x']) {
    expect(vqCanvasImportSegment(value, 'image')).toMatch(/^vq-sha256-image-[0-9a-f]{64}$/)
  }
  const names = ['LPT¹', 'aux.txt', 'Nul', 'auxiliary', 'com10']
  expect(names.filter(windowsReservedPathSegment)).toEqual(['LPT¹', 'aux.txt', 'Nul'])
  // The space and the slash each become a hyphen; `---` is stripped to nothing and gives the
  // fallback.
  const legacy = ['  a b/c  ', '---', 'a.b.'].map((value) => legacyVqCanvasImportSegment(value, 'project'))
  expect(legacy).toEqual(['a-b-c', 'project', 'a.b.'])
})

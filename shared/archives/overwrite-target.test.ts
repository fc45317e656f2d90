/*
 * Pins the order in which an overwrite target is suggested: the same id, then the same title, then
 * the open work, then the first in the list.
 */
import { expect, test } from 'vitest'
import { suggestOverwriteTarget } from './overwrite-target'

/**
 * Two works share a title, so the open id or else list order decides.
 */
const LIBRARY = [
  { id: 'night', title: '长夜' },
  { id: 'harbour', title: '雾港来信' },
  { id: 'copy', title: '雾港来信' },
]

test.each([
  ['itself', 'harbour', '改过的书名', 'night', 'harbour'],
  ['its copy', 'elsewhere', '雾港来信', 'night', 'harbour'],
  ['the open one of two copies', 'elsewhere', '雾港来信', 'copy', 'copy'],
  ['the open work, where it is unknown', 'elsewhere', '新书', 'copy', 'copy'],
  ['the first work, where none is open', 'elsewhere', '新书', '', 'night'],
])('an archive is meant for %s', (_, projectId, projectTitle, openId, target) => {
  expect(suggestOverwriteTarget({ projectId, projectTitle }, LIBRARY, openId)?.id).toBe(target)
})

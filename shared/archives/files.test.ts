import { listAssetPaths } from '@shared/copies/remap-paths'
import { withChangedFiles } from '@shared/images/file-fields'
import { FULL_LIBRARY } from '@shared/testing/full-library'
import { normalizeWorkspace } from '@shared/workspace/normalize'
import { expect, test } from 'vitest'
import { collectAppAssetPaths } from './files'

test('copies and archives know every file that a record with all its fields names', () => {
  const [project] = FULL_LIBRARY.projects
  const workspace = normalizeWorkspace(FULL_LIBRARY.workspaces.p1)
  const named = new Set(JSON.stringify([project, workspace]).match(/assets\/projects\/[^"]+/g))
  expect(named.size).toBeGreaterThan(8)
  expect(new Set(listAssetPaths(project!, workspace).filter((path) => path.startsWith('assets/')))).toEqual(named)
  expect(new Set(collectAppAssetPaths(project!, workspace))).toEqual(named)
})

test.each([
  [
    'character',
    { avatar: 'gone', appearanceVariants: [{ id: 'a', images: ['gone', 'b'] }], voiceReference: { audioPath: 'gone' } },
    { avatar: '', appearanceVariants: [{ id: 'a', images: ['b'] }], voiceReference: null },
  ],
  [
    'visual_style_profile',
    {
      references: [{ sourcePath: 'a', cleanPath: 'gone' }, { sourcePath: 'a' }],
      projectPalette: { imagePath: 'a', earlierCards: [{ imagePath: 'gone' }] },
    },
    { references: [{ sourcePath: 'a' }], projectPalette: { imagePath: 'a', earlierCards: [] } },
  ],
  ['visual_style_profile', { projectPalette: { imagePath: 'gone', prompt: '冷' } }, { projectPalette: null }],
  ['plot_thread', { title: 'gone' }, { title: 'gone' }],
])('of a lost file, a %s loses what is nothing without it, and no more', (type, record, left) => {
  expect(withChangedFiles<object>(type, record, (path) => (path === 'gone' ? undefined : path))).toEqual(left)
})

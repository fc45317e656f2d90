import { normalizeSceneLocation } from '@shared/scenes/normalize'
import { aWorkspace } from '@shared/testing/builders'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { expect, test } from 'vitest'
import { assertAmong, storedImagesOf } from './stored-images'

const at = (path: string) => `assets/projects/p1/${path}.png`
const BORROWED = 'assets/projects/p2/scenes/hall/image.png'
const reference = (id: string, role: string, enabled = true, folder = id) => ({
  ...{ id, role, enabled },
  sourcePath: at(`visual-style/${folder}/style`),
})
const scene = (id: string, familyId: string, ...more: string[]) => ({
  ...{ id, name: id, familyId },
  sceneImages: [at(`scenes/${id}/image`), ...more],
  colorPaletteImages: [at(`scenes/${id}/palette`)],
})

test('a scene may refer to its own pictures, those of its family and the enabled style, and to nothing else', () => {
  const project = aWorkspace({
    sceneFamilies: [{ id: 'inn', name: '客栈', colorPaletteImages: [at('scenes/inn/palette')] }],
    sceneLocations: [
      scene('hall', 'inn', at('scenes/merged/image'), BORROWED, 'cloud-asset://p1/m1', 'cloud-asset://p2/m2'),
      scene('yard', 'inn'),
      scene('port', ''),
    ],
    visualStyleProfile: {
      ...createCustomVisualStyleProfile(),
      references: [
        ...[reference('both', 'shared'), reference('off', 'scene', false)],
        ...[reference('faces', 'character'), reference('stray', 'scene', true, 'both/..')],
      ],
      projectPalette: { enabled: true, prompt: '青灰', imagePath: at('visual-style/project-palette/card') },
    },
  })
  const stored = storedImagesOf('p1', project)
  const style = ['visual-style/both/style', 'visual-style/project-palette/card']
  const ofInn = [
    'scenes/hall/image',
    'scenes/merged/image',
    'scenes/hall/palette',
    'scenes/inn/palette',
    'scenes/yard/image',
    ...style,
  ]
  expect(new Set(stored.media('scene', 'hall'))).toEqual(new Set([...ofInn.map(at), 'cloud-asset://p1/m1']))
  expect(() => assertAmong('p1', stored.media('scene', 'hall'), [BORROWED], '不可引用')).toThrow('保存独立副本')
  const moved = { ...scene('ruin', 'inn'), assetState: { isBaseState: false, baseSceneId: 'port' } }
  const withRuin = { ...project, sceneLocations: [...project.sceneLocations, normalizeSceneLocation(moved, 3)] }
  expect(storedImagesOf('p1', withRuin).media('scene', 'ruin')).toContain(at('scenes/port/image'))
  expect(stored.familyMedia('inn')).toContain(at('scenes/yard/palette'))
  expect(stored.familyMedia('gone')).toEqual([])
  expect(stored.media('character', 'nobody')).toEqual(['both', 'faces'].map((id) => at(`visual-style/${id}/style`)))
})

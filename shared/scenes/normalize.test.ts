/*
 * Runs stored scenes and families of doubtful quality through the normalizers and checks what
 * comes out. The cases share one helper, which cleans the scenes first, because the families are
 * then completed from them. It also repeats the whole pass on its own result, so a rule that is
 * not stable under repetition fails whichever case triggers it.
 */
import { describe, expect, it } from 'vitest'
import { normalizeSceneFamilies, normalizeSceneLocations } from './normalize'

function normalizeGraph(storedScenes: unknown, storedFamilies: unknown = []) {
  const scenes = normalizeSceneLocations(storedScenes)
  const families = normalizeSceneFamilies(storedFamilies, scenes)
  const again = normalizeSceneLocations(structuredClone(scenes))
  // Comparing JSON text rather than objects makes key order count too, so a second pass may
  // neither change a value nor move a field.
  expect(JSON.stringify([again, normalizeSceneFamilies(families, again)])).toBe(JSON.stringify([scenes, families]))
  return { scenes, families }
}

describe('scene locations', () => {
  it('cleans a messy record and keeps the fields it does not know', () => {
    const { scenes } = normalizeGraph([
      null,
      { id: 'nameless', name: ' ' },
      {
        id: ' s1 ',
        name: 101,
        assetCode: 'S01',
        tags: ['', ...'abcdefghij'],
        importance: 'huge',
        assetState: { isBaseState: false, baseSceneId: 's0', changedElements: ['屋顶'], baseSceneName: '老宅' },
        sourceRefs: [{ chapterTitle: '第1集', snippet: `${'字'.repeat(159)} 后文` }, { snippet: '无出处' }, 7],
        createdAt: '2025-01-02',
      },
      { id: 's1', name: '重复' },
    ])
    expect(scenes).toHaveLength(1)
    // The snippet has 162 characters. A cut at 160 leaves 159 and a space, and the expected 159
    // show that the space is trimmed after the cut. The derived state names only s0 as its base,
    // so it also inherits from s0.
    expect(scenes[0]).toMatchObject({
      id: 's1',
      name: '101',
      type: '场景',
      assetCode: 'S01',
      familyId: 'family-s1',
      familyRole: '101',
      tags: [...'abcdefgh'],
      importance: 'minor',
      assetState: { inheritedFromSceneId: 's0', spatialArrangement: '101', changedElements: [] },
      sourceRefs: [{ chapterTitle: '第1集', snippet: '字'.repeat(159), reason: '正文证据' }],
      updatedAt: '2025-01-02T00:00:00.000Z',
    })
    expect(scenes[0]?.assetState).not.toHaveProperty('baseSceneName')
  })

  it('orders by stored order, a missing one counting as the position', () => {
    const { scenes } = normalizeGraph([
      { id: 'A', name: 'A', sortOrder: 5 },
      { id: 'B', name: 'B' },
      { id: 'C', name: 'C', sortOrder: 5 },
    ])
    // B has no order and counts as 1, its position. A and C tie at 5 and keep their input order,
    // then all three are renumbered from 0.
    expect(scenes.map(({ id, sortOrder }) => id + sortOrder)).toEqual(['B0', 'A1', 'C2'])
  })
})

describe('scene families', () => {
  it('gives every scene a family and every family its first base scene', () => {
    const { families } = normalizeGraph(
      [
        { id: 'ruin', name: '废墟', familyId: 'house', assetState: { isBaseState: false } },
        { id: 'hall', name: '正厅', familyId: 'house' },
        { id: 'pier', name: '码头', familyId: 'port', evidence: [{ chapterTitle: '第1集', snippet: '江风' }] },
        { id: 'boat', name: '船', familyId: 'port' },
      ],
      [
        { id: 'port', name: '' },
        {
          id: 'house',
          name: '老宅',
          spatialBlueprint: { artDirection: 'x', blueprintImages: ['a.png'], spaces: [3, {}, { name: '东厢' }] },
        },
      ],
    )
    // The stored port has no name and is dropped, so it is rebuilt from pier, the first scene that
    // asks for it. The ruin comes first in the house but is no base state, which leaves the place
    // to hall.
    expect(families).toMatchObject([
      { id: 'house', baseSceneId: 'hall', spatialBlueprint: { blueprintImages: [], spaces: [{ name: '东厢' }] } },
      { id: 'port', name: '码头', baseSceneId: 'pier', sourceRefs: [{ reason: '旧场景证据' }], sortOrder: 1 },
    ])
    expect(families[0]?.spatialBlueprint).not.toHaveProperty('artDirection')
  })

  it.each([
    ['untouched', {}, false],
    ['only untidy', { name: ' 厨房 ' }, false],
    ['described', { description: '灶台朝东' }, true],
    ['given a palette', { colorPaletteImages: ['p.png'] }, true],
    ['given a layout', { spatialBlueprint: { layoutPrompt: '一进院' } }, true],
  ])('after its scene moved away, an automatic family that is %s', (_, edit, isKept) => {
    const before = normalizeGraph([{ id: 's', name: '厨房' }])
    // The moved scene brings a house family into being, so the result is not empty in any case and
    // the check has to look for the old id.
    const { families } = normalizeGraph(
      [{ ...before.scenes[0], familyId: 'house' }],
      [{ ...before.families[0], ...edit }],
    )
    expect(families.some(({ id }) => id === 'family-s')).toBe(isKept)
  })
})

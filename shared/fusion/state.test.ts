import { anOutlineItem, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { countWhenPlanned, createFusionOutlineVolumes } from './outline-volumes'
import { createFusionWorkspaceState, normalizeFusionWorkspaceState } from './state'

function board(targetEpisodeCount: number, projectKind: 'novel' | 'short-drama' = 'short-drama') {
  return createFusionWorkspaceState({ projectKind, targetEpisodeCount, targetPlatform: '', dramaMode: 'domestic' })
}

test('a board has groups of ten, and its outline a volume for each', () => {
  expect(board(25).groups.map(({ id, collapsed }) => [id, collapsed])).toEqual([
    ['fusion-group-1-10', false],
    ['fusion-group-11-20', true],
    ['fusion-group-21-25', true],
  ])
  expect(createFusionOutlineVolumes(board(25))[2]).toMatchObject({ title: '第21-25集', wordTarget: '5集' })
  expect(createFusionOutlineVolumes(board(10, 'novel'))).toMatchObject([{ title: '第1-10章', wordTarget: '30000' }])
  expect([0, 12.5, 250].map((count) => board(count).episodes.length)).toEqual([1, 13, 200])
})

test('a volume has all that was planned whether or not its plots are numbered', () => {
  const items = ['第1集：葬礼', '夜雨', '番外：灯会', '第2集：遗嘱'].map((title) => anOutlineItem({ id: title, title }))
  const counts = [3, 4].map((count) => countWhenPlanned(aVolume({ wordTarget: `${count}集` }), items))
  expect(counts).toEqual([3, undefined])
  const groups = ['第1-3集', '第1-4集'].map((title) => countWhenPlanned(aVolume({ title, wordTarget: '60集' }), items))
  expect(groups).toEqual(counts)
})

test("a stored board keeps the studio's work, at every pass", () => {
  const once = normalizeFusionWorkspaceState({
    targetEpisodeCount: 20,
    adaptationMode: 'other',
    adaptationRunId: '',
    adaptationToneProfile: { tone: '甜宠' },
    stagedSources: 'none',
    viewport: { zoom: '1.2', x: 'left' },
    groups: [{ startEpisode: 11, reviewStatus: 'ready', instruction: '加快' }, { id: 'fusion-group-21-30' }, null],
    episodes: [{ episodeNumber: 2, draft: { title: '重逢' } }, { episodeNumber: 21 }],
    reverseStages: [{ id: 'world', status: 'draft' }, { id: 'other' }],
  })
  expect(once).toMatchObject({
    projectKind: 'short-drama',
    adaptationToneProfile: { tone: '甜宠' },
    stagedSources: [],
    viewport: { x: 300, y: 64, zoom: 1.2 },
    groups: [{ reviewStatus: 'idle' }, { id: 'fusion-group-11-20', reviewStatus: 'ready', instruction: '加快' }],
  })
  expect(once).not.toHaveProperty('adaptationMode')
  expect(once).not.toHaveProperty('adaptationRunId')
  expect(once?.episodes).toHaveLength(20)
  expect(once?.episodes[1]).toMatchObject({ draft: { title: '重逢' }, scriptDraft: null })
  expect(once?.reverseStages.map((stage) => stage.status).join()).toBe('idle,locked,draft,locked,locked,locked')
  expect(JSON.stringify(normalizeFusionWorkspaceState(once))).toBe(JSON.stringify(once))
  expect(normalizeFusionWorkspaceState(undefined)).toBeNull()
})

test.each([
  [3, 60],
  [80, 80],
  [999, 200],
])('a damaged count with a slot for episode %i becomes %i', (episodeNumber, expected) => {
  const state = normalizeFusionWorkspaceState({ targetEpisodeCount: '八十', episodes: [{ episodeNumber }] })
  expect(state?.targetEpisodeCount).toBe(expected)
  expect(state?.episodes).toHaveLength(expected)
})

test("a group of an archive has the board's own episodes", () => {
  const groups = [
    { id: 'fusion-group-1-10', endEpisode: 4e9 },
    { startEpisode: 11, endEpisode: 12 },
  ]
  const state = normalizeFusionWorkspaceState({ targetEpisodeCount: 15, groups })
  expect(state?.groups.map(({ startEpisode, endEpisode }) => [startEpisode, endEpisode])).toEqual([
    [1, 10],
    [11, 15],
  ])
})

test('of what an archive lists as sources only records come in', () => {
  const sources = [null, 5, '剧情块', { id: 'block' }]
  const state = normalizeFusionWorkspaceState({
    stagedSources: sources,
    groups: [{ startEpisode: 1, macroSources: sources, allocationPlan: { allocations: sources } }],
    episodes: [{ episodeNumber: 1, sourceBlocks: sources }],
  })
  const [group, slot] = [state?.groups[0], state?.episodes[0]]
  for (const list of [
    state?.stagedSources,
    group?.macroSources,
    group?.allocationPlan.allocations,
    slot?.sourceBlocks,
  ]) {
    expect(list).toEqual([{ id: 'block' }])
  }
})

/*
 * Covers the pure parts of the graph without a canvas: search, focus, colours, double taps and the
 * placing of names. The search and focus tests share one small cast, built once above them.
 */
import { aCharacter, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { parseColorToRgb, resolveAccentColor } from './colours'
import { createDoubleTap } from './double-tap'
import { legibleLabels } from './labels'
import {
  buildCharacterNodeId,
  buildRelationsGraphData,
  buildRelationsGraphFocusState,
  filterRelationsGraph,
} from './model'

// A triangle of Ann, Bo and Cy; Di hangs on Cy, and one relationship has lost its other end.
const graph = buildRelationsGraphData({
  ...aWorkspace(),
  characters: ['Ann', 'Bo', 'Cy', 'Di'].map((name) => aCharacter({ id: name, name })),
  characterRelationships: ['Ann-Bo', 'Ann-Cy', 'Bo-Cy', 'Cy-Di', 'Ann-Gone'].map((id) => {
    const [fromCharacterId = '', toCharacterId = ''] = id.split('-')
    return {
      id,
      fromCharacterId,
      toCharacterId,
      type: '',
      description: '',
      intensity: 50,
      createdAt: '',
      updatedAt: '',
    }
  }),
})
const pairs = (ids: Iterable<string>) => [...ids].map((id) => id.replace('relationship-', ''))

test('a character that matches brings its own relationships, and none among its neighbours', () => {
  // Normalizing the query drops the spaces and the case. Bo-Cy stays out although both its ends
  // are visible, because neither of them matched.
  const { nodes, edges, matchedNodeIds } = filterRelationsGraph(graph, { query: ' ANN ', highIntensityOnly: false })
  expect(nodes.map(({ label }) => label)).toEqual(['Ann', 'Bo', 'Cy'])
  expect([pairs(edges.map(({ id }) => id)), matchedNodeIds.size]).toEqual([['Ann-Bo', 'Ann-Cy'], 1])
})

test.each([
  ['overview', ['Ann-Bo', 'Ann-Cy']],
  ['chain', ['Ann-Bo', 'Ann-Cy', 'Bo-Cy']],
] as const)('the focus "%s" lights %j', (mode, lit) => {
  // Cy-Di stays dark even in a chain, since Di is no neighbour of Ann.
  expect(pairs(buildRelationsGraphFocusState(graph, buildCharacterNodeId('Ann'), mode).focusedEdgeIds)).toEqual(lit)
})

test('an accent is the first colour of its source, and only plain colours are parsed', () => {
  const accents = ['linear-gradient(135deg, #9be15d 0%, #00e3ae 100%)', 'rgba(59, 130, 246, 0.5)', '#abcd']
  // From #abcd the search takes #abc, which doubles to #aabbcc, or 170, 187, 204.
  expect(accents.map((source) => parseColorToRgb(resolveAccentColor(source, '')))).toEqual([
    [155, 225, 93],
    [59, 130, 246],
    [170, 187, 204],
  ])
  // The parser matches the whole string, so four digits fail here, and one channel that is no
  // number spoils the rest.
  expect(['#abcd', 'rgba(1,2,3)', 'rgb(1, x, 3)'].flatMap((color) => parseColorToRgb(color) ?? [])).toEqual([])
})

test('only two quick taps on one node make a pair', () => {
  const isDoubleTap = createDoubleTap()
  const taps = [
    ['a', 0],
    ['a', 320],
    ['a', 639],
    ['a', 640],
    ['b', 641],
    ['a', 642],
  ] as const
  // A gap of 320 is just too long, 319 is enough. The pair at 639 clears the memory, so 640 counts
  // as a first tap, and b then replaces a.
  expect(taps.map(([id, time]) => isDoubleTap(id, time))).toEqual([false, false, true, false, false, false])
})

test('a name gives way to another name and to another node, unless it is pointed at', () => {
  const at = (id: string, left: number, top: number, radius = 13) => ({
    id,
    label: id,
    left,
    top: top + 43,
    node: { top, radius },
    active: false,
    muted: false,
    accent: '',
  })
  const labels = [at('甲', 0, 0), at('乙', 0, 43), at('丙', 200, 0), at('丁', 210, 0, 18), at('戊', 190, 0)]
  const shown = (hoveredId: string) => legibleLabels(labels, hoveredId).map(({ id, top }) => `${id} ${top}`)
  // 丁 has the largest radius and goes first. 甲 would lie on the node of 乙 and moves above its own.
  // 丙 moves up to avoid 丁, which leaves 戊 no room on either side. Pointed at, 戊 goes first, and
  // then 丙 is the one left out.
  expect([shown(''), shown('戊')]).toEqual([
    ['丁 43', '甲 -43', '乙 86', '丙 -43'],
    ['戊 43', '丁 -43', '甲 -43', '乙 86'],
  ])
})

/*
 * Turns the filtered graph into cytoscape elements, adding to each node and edge the data that
 * depends on its place in the graph, such as size, width and colours.
 */
import { resolveBorderColor } from './colours'
import {
  type FilteredRelationsGraph,
  HIGH_INTENSITY_THRESHOLD,
  type RelationsGraph,
  type RelationsGraphEdge,
} from './model'

const SMALLEST_NODE = 58

/**
 * Spreading splits by code points, so an emoji outside the basic plane is not cut in half. A blank
 * name gives a question mark.
 */
export function resolveAvatarLabel(label: string): string {
  return [...label.trim()][0]?.toUpperCase() ?? '?'
}

function buildDegreeMap({ edges }: RelationsGraph): Map<string, number> {
  const degrees = new Map<string, number>()
  for (const { source, target } of edges) for (const id of [source, target]) degrees.set(id, (degrees.get(id) ?? 0) + 1)
  return degrees
}

/** The colours are middle tones, which stand out on a light and on a dark ground. */
function edgeLook({ kind, intensity }: RelationsGraphEdge) {
  // At intensity 70 the edge turns red, with width 1.5 + 70 / 40 = 3.25.
  const isStrong = intensity >= HIGH_INTENSITY_THRESHOLD
  return {
    width: kind === 'membership' ? 1.5 : 1.5 + intensity / 40,
    opacity: kind === 'membership' ? 0.78 : 0.24 + intensity / 170,
    color: isStrong ? '#c8695c' : '#7d8ba1',
    activeColor: isStrong ? '#d95744' : '#4a90d0',
  }
}

export function buildRelationsGraphElements(graph: FilteredRelationsGraph) {
  const degrees = buildDegreeMap(graph)
  const nodes = graph.nodes.map((node) => {
    // Counts only edges that passed the filter. Three of them give a size of 58 + 9 = 67; from
    // eight on it stays at 82.
    const degree = degrees.get(node.id) ?? 0
    return {
      data: {
        ...node,
        avatarLabel: resolveAvatarLabel(node.label),
        borderColor: resolveBorderColor(node.accent),
        degree,
        size: SMALLEST_NODE + Math.min(degree, 8) * 3,
      },
      classes: graph.matchedNodeIds.has(node.id) ? `${node.kind} matched` : node.kind,
    }
  })
  return [...nodes, ...graph.edges.map((edge) => ({ data: { ...edge, ...edgeLook(edge) }, classes: edge.kind }))]
}

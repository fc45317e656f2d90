// A project's cast as a graph, and what a search or a selection makes of it.
import { normalizeQuery } from '@shared/text/search'
import { clamp } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { resolveAccentColor } from './colours'

/**
 * Inclusive: an edge of exactly 70 passes the filter for strong ties and gets the strong colour.
 */
export const HIGH_INTENSITY_THRESHOLD = 70

type Cast = Pick<
  ProjectWorkspace,
  'characters' | 'organizations' | 'characterRelationships' | 'organizationMemberships'
>

export interface RelationsGraphNode {
  /**
   * Prefixed with the kind, so a character and an organization with the same record id stay apart.
   */
  id: string
  /**
   * The id of the record itself, without the prefix.
   */
  entityId: string
  kind: 'character' | 'organization'
  label: string
  subtitle: string
  description: string
  accent: string
  searchText: string
}

export interface RelationsGraphEdge {
  id: string
  kind: 'relationship' | 'membership'
  /**
   * In a membership this is the character and the target is the organization. The search for
   * members and for organization labels relies on that direction.
   */
  source: string
  target: string
  label: string
  description: string
  /**
   * Between 0 and 100: relationships are clamped, and memberships are set to 100.
   */
  intensity: number
  searchText: string
}

export interface RelationsGraph {
  nodes: RelationsGraphNode[]
  edges: RelationsGraphEdge[]
}

/** Characters and their relationships only. */
export interface FilteredRelationsGraph extends RelationsGraph {
  /**
   * Nodes whose own text matches the query. Neighbours shown along with them are not in it, and
   * without a query it is empty.
   */
  matchedNodeIds: Set<string>
}

/**
 * An overview lights the edges of the selected node, a chain also those between its neighbours,
 * and a camp those among an organization's members.
 */
export type FocusMode = 'overview' | 'chain' | 'camp'

export interface RelationsGraphFocusState {
  focusedNodeIds: Set<string>
  focusedEdgeIds: Set<string>
  memberNodeIds: Set<string>
  /**
   * Filled only in a camp, where it holds the same edges as focusedEdgeIds.
   */
  internalRelationshipEdgeIds: Set<string>
}

export const buildCharacterNodeId = (id: string) => `character:${id}`
export const buildOrganizationNodeId = (id: string) => `organization:${id}`

const searchTextOf = (...texts: string[]) => normalizeQuery(texts.join(' '))
const idsOf = (entries: { id: string }[]) => new Set(entries.map(({ id }) => id))
const endsOf = (edges: RelationsGraphEdge[]) => edges.flatMap(({ source, target }) => [source, target])
/**
 * Both ends have to be in the set; one is not enough.
 */
const within = (ids: Set<string>) => (edge: RelationsGraphEdge) => ids.has(edge.source) && ids.has(edge.target)

export function buildRelationsGraphData(cast: Cast): RelationsGraph {
  const nodes: RelationsGraphNode[] = [
    ...cast.organizations.map(({ id, name, type, description, motto, color }) => ({
      id: buildOrganizationNodeId(id),
      entityId: id,
      kind: 'organization' as const,
      label: name,
      subtitle: type || '组织',
      description,
      accent: resolveAccentColor(color, name),
      searchText: searchTextOf(name, type, description, motto),
    })),
    ...cast.characters.map(({ id, name, role, description, appearanceDescription, avatar, tags }) => ({
      id: buildCharacterNodeId(id),
      entityId: id,
      kind: 'character' as const,
      label: name,
      subtitle: role || '角色',
      description,
      accent: resolveAccentColor(avatar, name),
      searchText: searchTextOf(name, role, description, appearanceDescription, ...tags.map(({ label }) => label)),
    })),
  ]
  const names = new Map(nodes.map(({ id, label }) => [id, label]))
  // The names of both ends go into the search text, so an edge is also found by whom it links. A
  // missing end gives an empty name here, and its edge is dropped at the end.
  const link = (source: string, target: string, name: string, description: string) => ({
    source,
    target,
    description,
    searchText: searchTextOf(names.get(source) ?? '', names.get(target) ?? '', name, description),
  })
  const edges: RelationsGraphEdge[] = [
    ...cast.characterRelationships.map(({ id, fromCharacterId, toCharacterId, type, description, intensity }) => ({
      ...link(buildCharacterNodeId(fromCharacterId), buildCharacterNodeId(toCharacterId), type, description),
      id: `relationship-${id}`,
      kind: 'relationship' as const,
      label: type || '角色关系',
      intensity: clamp(intensity, 0, 100),
    })),
    ...cast.organizationMemberships.map(({ id, characterId, organizationId, role, notes }) => ({
      ...link(buildCharacterNodeId(characterId), buildOrganizationNodeId(organizationId), role, notes),
      id: `membership-${id}`,
      kind: 'membership' as const,
      label: role || '成员归属',
      intensity: 100,
    })),
  ]
  // A relationship can outlast a character. Dropping edges with a lost end here means that each
  // edge handed on has both its nodes.
  return { nodes, edges: edges.filter(within(idsOf(nodes))) }
}

export function filterRelationsGraph(
  graph: RelationsGraph,
  filters: { query: string; highIntensityOnly: boolean },
): FilteredRelationsGraph {
  const query = normalizeQuery(filters.query)
  // Zero lets every edge through, because no intensity is below it.
  const least = filters.highIntensityOnly ? HIGH_INTENSITY_THRESHOLD : 0
  const nodes = graph.nodes.filter(({ kind }) => kind === 'character')
  // With organizations gone from the nodes, this also removes all memberships.
  const edges = graph.edges.filter(within(idsOf(nodes))).filter(({ intensity }) => intensity >= least)
  // Characters without an edge stay visible, even if the intensity filter took their last one.
  if (!query) return { nodes, edges, matchedNodeIds: new Set() }

  const matchedNodeIds = idsOf(nodes.filter(({ searchText }) => searchText.includes(query)))
  // An edge stays for its own text or for a matching end. As the intensity filter ran first, a
  // weak edge does not come back through a match.
  const matchedEdges = edges.filter(
    ({ searchText, source, target }) =>
      searchText.includes(query) || matchedNodeIds.has(source) || matchedNodeIds.has(target),
  )
  // The other end of a matched edge has to come along, or the edge would point to a node that is
  // not there.
  const visible = new Set([...matchedNodeIds, ...endsOf(matchedEdges)])
  return { nodes: nodes.filter(({ id }) => visible.has(id)), edges: matchedEdges, matchedNodeIds }
}

export function edgesAt(graph: RelationsGraph, nodeId: string): RelationsGraphEdge[] {
  return graph.edges.filter(({ source, target }) => source === nodeId || target === nodeId)
}

/** A camp needs the unfiltered graph, as do the two functions below. */
export function buildRelationsGraphFocusState(
  graph: RelationsGraph,
  selectedId: string,
  mode: FocusMode,
): RelationsGraphFocusState {
  const none = () => new Set<string>()
  const unfocused = {
    focusedNodeIds: none(),
    focusedEdgeIds: none(),
    memberNodeIds: none(),
    internalRelationshipEdgeIds: none(),
  }
  const selected = graph.nodes.find(({ id }) => id === selectedId)
  // An empty id, or one that is no longer in the graph, focuses nothing.
  if (!selected) return unfocused

  // A camp asked for on a character falls through to the code below and behaves like an overview.
  if (mode === 'camp' && selected.kind === 'organization') {
    const memberNodeIds = buildOrganizationMemberIds(graph, selected.entityId)
    // The organization is not in its own member set, so its memberships fall away and only
    // relationships between two members remain.
    const internal = idsOf(graph.edges.filter(within(memberNodeIds)))
    const focusedNodeIds = new Set([selectedId, ...memberNodeIds])
    return { focusedNodeIds, focusedEdgeIds: internal, memberNodeIds, internalRelationshipEdgeIds: internal }
  }
  const own = edgesAt(graph, selectedId)
  // The selected node is added by hand, because one without edges would otherwise be missing from
  // its own focus.
  const focusedNodeIds = new Set([selectedId, ...endsOf(own)])
  return {
    ...unfocused,
    focusedNodeIds,
    focusedEdgeIds: idsOf(mode === 'chain' ? graph.edges.filter(within(focusedNodeIds)) : own),
  }
}

function buildOrganizationMemberIds(graph: RelationsGraph, organizationId: string): Set<string> {
  // An organization is only ever the target of an edge, so each source is a member. The set merges
  // several memberships of one character.
  return new Set(edgesAt(graph, buildOrganizationNodeId(organizationId)).map(({ source }) => source))
}

export function buildCharacterOrganizationLabels(graph: RelationsGraph, nodeId: string): string[] {
  // Labels follow the order of the memberships, and two in one organization give its name twice.
  return graph.edges
    .filter(({ kind, source }) => kind === 'membership' && source === nodeId)
    .flatMap(({ target }) => graph.nodes.find(({ id }) => id === target)?.label ?? [])
}

export function resolveIntensityLabel(intensity: number): string {
  if (intensity >= 85) return '极强'
  // The same bound as HIGH_INTENSITY_THRESHOLD, but written out here, so a change to the constant
  // does not move this label. Each bound belongs to the higher step: 55 is 中高, 54 is 中等.
  if (intensity >= 70) return '很强'
  if (intensity >= 55) return '中高'
  return intensity >= 40 ? '中等' : '偏弱'
}

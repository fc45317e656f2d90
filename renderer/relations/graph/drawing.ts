/*
 * Draws the relations graph with cytoscape and keeps the drawing in step with the focus. Each
 * renderGraph call stores the node positions, destroys the old instance and builds a new one, then
 * sets the focus classes and runs a layout. The position map and the hovered id live in the
 * closure and outlast a single instance. Names are not drawn here: after each rendered frame their
 * places are worked out and passed to the labels callback, while taps go to the tap callback.
 */
import cytoscape, { type Core, type CoseLayoutOptions, type LayoutOptions, type Position } from 'cytoscape'
import { buildRelationsGraphElements } from './elements'
import { legibleLabels, type NodeLabel } from './labels'
import type { FilteredRelationsGraph, RelationsGraphFocusState } from './model'
import { buildStylesheet } from './stylesheet'

const MAX_ZOOM = 2.4
/** A small cast is not blown up to fill the view. */
const MAX_FITTED_ZOOM = 1.15
const MARGIN = 60
const LARGE_CAST = 60
/** With more characters the ring around a camp is too wide to be seen with it, and the view goes to the members. */
const WIDE_OUTER_RING = 30
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))

export interface GraphFocus extends RelationsGraphFocusState {
  selectedId: string
  isCamp: boolean
}

/** The library's types lack "end": work the layout out first, then move the nodes there. */
type SettlingLayout = Omit<CoseLayoutOptions, 'animate'> & { animate: 'end' | false }

const isMoving = () => !matchMedia('(prefers-reduced-motion: reduce)').matches

/** Where a node without a past begins: on a spiral, so that the layout has no two in one place. */
function startPosition(index: number): Position {
  // The root keeps the density even: index 0 lies at the origin, index 1 at radius 70, index 4 at
  // 140, each turned on by the golden angle.
  const radius = 70 * Math.sqrt(index)
  return { x: radius * Math.cos(index * GOLDEN_ANGLE), y: radius * Math.sin(index * GOLDEN_ANGLE) }
}

/**
 * The concentric layout puts higher numbers nearer the centre: the selected node, then members,
 * then others in focus, then the rest.
 */
function ringOf(id: string, { selectedId, memberNodeIds, focusedNodeIds }: GraphFocus): number {
  if (id === selectedId) return 4
  if (memberNodeIds.has(id)) return 3
  return focusedNodeIds.has(id) ? 2 : 1
}

function resolveLayout(focus: GraphFocus, nodeCount: number): LayoutOptions | SettlingLayout {
  if (focus.isCamp) {
    return {
      name: 'concentric',
      animate: isMoving(),
      animationDuration: 320,
      padding: 88,
      startAngle: -Math.PI / 2,
      minNodeSpacing: 42,
      concentric: (node) => ringOf(node.id(), focus),
      // With a width of 1, each number from ringOf gets a ring of its own.
      levelWidth: () => 1,
    }
  }
  return {
    name: 'cose',
    animate: isMoving() && 'end',
    animationDuration: 380,
    padding: MARGIN,
    nodeRepulsion: () => 9800,
    idealEdgeLength: () => 122,
    edgeElasticity: () => 180,
    nestingFactor: 0.9,
    gravity: 0.7,
    randomize: false,
    // Every round costs the square of the cast, and the page waits for the last.
    ...(nodeCount > LARGE_CAST && { coolingFactor: 0.93 }),
  }
}

/**
 * A camp can be selected by a node that is not drawn, so the anchor class goes to a selected node
 * only if it is itself a member.
 */
function nodeClasses(id: string, { selectedId, isCamp, focusedNodeIds, memberNodeIds }: GraphFocus): string {
  if (id === selectedId) return isCamp && memberNodeIds.has(id) ? 'selected-node camp-anchor' : 'selected-node'
  if (!focusedNodeIds.has(id)) return 'muted-node'
  return memberNodeIds.has(id) ? 'connected-node member-node' : 'connected-node'
}

function edgeClasses(id: string, { focusedEdgeIds, internalRelationshipEdgeIds }: GraphFocus): string {
  if (!focusedEdgeIds.has(id)) return 'muted-edge'
  return internalRelationshipEdgeIds.has(id) ? 'active-edge internal-edge' : 'active-edge'
}

/** The graph on a canvas. Each drawing starts from the places that its nodes had before. */
export function createDrawing(
  container: HTMLElement,
  on: { tap(nodeId: string): void; labels(labels: NodeLabel[]): void },
) {
  const positions = new Map<string, Position>()
  let cy: Core | undefined
  let hoveredId = ''

  // Rendered positions are pixels of the view, so pan and zoom are already in them. A node at y
  // 100 that is 58 wide gets its name at 100 + 29 + 14 = 143.
  function syncNodeLabels(): void {
    const labels =
      cy?.nodes().map((node) => ({
        id: node.id(),
        label: node.data('label'),
        left: node.renderedPosition().x,
        top: node.renderedPosition().y + node.renderedWidth() / 2 + 14,
        active: node.hasClass('selected-node'),
        muted: node.hasClass('muted-node'),
        accent: node.data('accent'),
        node: { top: node.renderedPosition().y, radius: node.renderedWidth() / 2 },
      })) ?? []
    on.labels(legibleLabels(labels, hoveredId))
  }

  // The lower limit holds only while work sets the view; afterwards the user can zoom in to 2.4
  // again.
  function fitting(work: () => unknown): void {
    cy?.maxZoom(MAX_FITTED_ZOOM)
    work()
    cy?.maxZoom(MAX_ZOOM)
  }

  function applyFocusClasses(focus: GraphFocus): void {
    cy?.batch(() => {
      const all = cy?.elements()
      all?.removeClass(
        'selected-node connected-node member-node camp-anchor muted-node active-edge muted-edge internal-edge',
      )
      // Without a selection or a camp no element gets a class, so nothing is muted.
      if (!focus.selectedId && !focus.isCamp) return
      all?.forEach(
        (element) => void element.addClass((element.isNode() ? nodeClasses : edgeClasses)(element.id(), focus)),
      )
    })
    syncNodeLabels()
  }

  // Positions are copied, since the nodes go with the instance. Entries are never dropped, so a
  // character that a filter hid returns to its old place.
  function destroy(): void {
    cy?.nodes().forEach((node) => void positions.set(node.id(), { ...node.position() }))
    cy?.destroy()
    cy = undefined
  }

  function renderGraph(graph: FilteredRelationsGraph, focus: GraphFocus): void {
    // Has to be read before destroy() clears cy. Spread after the default pan below, it carries
    // the old view over; without one, the origin starts in the middle of the container.
    const viewport = cy && { zoom: cy.zoom(), pan: { ...cy.pan() } }
    destroy()
    const drawn = cytoscape({
      container,
      elements: buildRelationsGraphElements(graph).map((element, index) => ({
        ...element,
        position: positions.get(element.data.id) ?? startPosition(index),
      })),
      style: buildStylesheet(container),
      layout: { name: 'preset', fit: false },
      pan: { x: container.clientWidth / 2, y: container.clientHeight / 2 },
      ...viewport,
      minZoom: 0.45,
      maxZoom: MAX_ZOOM,
      wheelSensitivity: 0.18,
      boxSelectionEnabled: false,
      autounselectify: true,
    })
    cy = drawn
    // A tap on the background has the core as its target, which is ruled out before isNode is
    // asked. Background and edges both report an empty id.
    drawn.on('tap', (event) => on.tap(event.target !== drawn && event.target.isNode() ? event.target.id() : ''))
    // Every pan, zoom, move and resize ends in a frame.
    drawn.on('render', syncNodeLabels)
    drawn.on('mouseover mouseout', 'node', ({ type, target }) => {
      hoveredId = type === 'mouseover' ? target.id() : ''
      syncNodeLabels()
    })
    // Attached before run(), because a layout without animation can stop within that call.
    if (focus.isCamp && graph.nodes.length > WIDE_OUTER_RING) drawn.one('layoutstop', fit)
    applyFocusClasses(focus)
    fitting(() => drawn.layout(resolveLayout(focus, graph.nodes.length) as LayoutOptions).run())
  }

  function fit(): void {
    // Ends a running animation, which would go on moving the view, and measures the container
    // again.
    cy?.stop().resize()
    // The classes exist only after applyFocusClasses. Outside a camp no node has them, so the
    // whole graph is fitted.
    const members = cy && cy.nodes().length > WIDE_OUTER_RING ? cy.nodes('.member-node, .camp-anchor') : undefined
    fitting(() => cy?.fit(members?.nonempty() ? members : undefined, MARGIN))
  }

  function centreOn(nodeId: string): void {
    const node = cy?.getElementById(nodeId)
    if (!cy || !node?.length) return
    // Zooms in to 0.95 at least, but never out: 0.5 becomes 0.95, and 1.4 stays.
    cy.stop().animate({ center: { eles: node }, zoom: Math.max(cy.zoom(), 0.95) }, { duration: isMoving() ? 260 : 0 })
  }

  return { renderGraph, applyFocusClasses, fit, centreOn, destroy }
}

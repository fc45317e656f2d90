// Names keep their size at every zoom, so in a crowd there is no room for all of them.

const LINE_HEIGHT = 18
const CHARACTER_WIDTH = 12
const PADDING = 12
const MAX_CHARACTERS = 9

/** All in pixels of the view, in which a name stands below its node, or above it. */
export interface NodeLabel {
  id: string
  label: string
  left: number
  top: number
  active: boolean
  muted: boolean
  accent: string
  /** Its centre is that of the label, too. */
  node: { top: number; radius: number }
}

const halfWidth = ({ label }: NodeLabel) => (Math.min(label.length, MAX_CHARACTERS) * CHARACTER_WIDTH + PADDING) / 2

const liesOnLabel = (one: NodeLabel, other: NodeLabel) =>
  Math.abs(one.top - other.top) < LINE_HEIGHT && Math.abs(one.left - other.left) < halfWidth(one) + halfWidth(other)

const liesOnNode = (one: NodeLabel, { left, node }: Pick<NodeLabel, 'left' | 'node'>) =>
  Math.abs(one.top - node.top) < node.radius + LINE_HEIGHT / 2 &&
  Math.abs(one.left - left) < halfWidth(one) + node.radius

const aboveNode = (one: NodeLabel): NodeLabel => ({ ...one, top: 2 * one.node.top - one.top })

/**
 * Leaves out a name that would cover another one, or be taken for that of another node. The selected node and the one
 * under the pointer always have theirs; then come those in focus, the best connected first.
 */
export function legibleLabels(labels: readonly NodeLabel[], hoveredId: string): NodeLabel[] {
  const isWanted = ({ id, active }: NodeLabel) => active || id === hoveredId
  const candidates = labels.toSorted(
    (a, b) =>
      Number(isWanted(b)) - Number(isWanted(a)) || Number(a.muted) - Number(b.muted) || b.node.radius - a.node.radius,
  )
  const shown: NodeLabel[] = []
  const isLegible = (one: NodeLabel) =>
    !labels.some(({ id, muted, ...other }) => id !== one.id && (one.muted || !muted) && liesOnNode(one, other)) &&
    !shown.some((other) => liesOnLabel(one, other))
  for (const one of candidates) {
    const place = [one, aboveNode(one)].find(isLegible)
    if (place) shown.push(place)
    else if (isWanted(one)) shown.push(one)
  }
  return shown
}

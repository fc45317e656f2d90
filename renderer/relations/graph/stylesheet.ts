import type { Css, StylesheetStyle } from 'cytoscape'

const INTERNAL_EDGE = '#f97316'

function halo(color: string, opacity: number, width: number): Css.Node {
  return {
    'underlay-color': color,
    'underlay-opacity': opacity,
    'underlay-padding': width,
    'underlay-shape': 'ellipse',
  }
}

/** A canvas knows no variables of the page, so the theme's are read from the element that holds it. */
export function buildStylesheet(container: Element): StylesheetStyle[] {
  const pageStyle = getComputedStyle(container)
  const token = (name: string) => pageStyle.getPropertyValue(`--vane-${name}`).trim()
  const rules: Record<string, Css.Node | Css.Edge | Css.Core> = {
    core: {
      'active-bg-color': token('primary-soft'),
      'active-bg-opacity': 0.24,
      'active-bg-size': 20,
      'selection-box-opacity': 0,
      'selection-box-color': token('focus'),
      'selection-box-border-color': token('focus'),
      'selection-box-border-width': 0,
      'outside-texture-bg-color': token('bg-body'),
      'outside-texture-bg-opacity': 0,
    },
    'node.character': {
      width: 'data(size)',
      height: 'data(size)',
      'background-color': token('bg-surface'),
      'border-width': 2.5,
      'border-color': 'data(borderColor)',
      label: 'data(avatarLabel)',
      color: token('text-primary'),
      'font-family': pageStyle.fontFamily.replaceAll('"', ''),
      'font-size': 24,
      'font-weight': 'bold',
      'text-valign': 'center',
      'text-halign': 'center',
      'overlay-opacity': 0,
      'overlay-padding': 8,
    },
    'node.matched': halo(token('focus'), 0.18, 10),
    'node.selected-node': { 'border-width': 4.5, 'border-color': token('focus'), ...halo(token('focus'), 0.2, 14) },
    'node.member-node': {
      'border-width': 3,
      'border-style': 'dashed',
      'border-color': token('success'),
      ...halo(token('success'), 0.12, 16),
    },
    'node.camp-anchor': halo(token('focus'), 0.16, 22),
    'node.muted-node': { opacity: 0.34 },
    edge: {
      width: 'data(width)',
      'curve-style': 'bezier',
      'line-color': 'data(color)',
      // Of the line alone, or the name of a faint relationship could not be read.
      'line-opacity': (edge) => edge.data('opacity'),
      label: 'data(label)',
      color: token('text-secondary'),
      'font-family': pageStyle.fontFamily.replaceAll('"', ''),
      'font-size': 14,
      'min-zoomed-font-size': 8,
      'text-wrap': 'ellipsis',
      'text-max-width': '112px',
      'text-background-color': token('bg-body'),
      'text-background-opacity': 1,
      'text-background-padding': '2px',
      'overlay-opacity': 0,
    } satisfies Css.Edge,
    'edge.active-edge': { 'line-opacity': 1, 'line-color': 'data(activeColor)' },
    'edge.internal-edge': {
      width: 5.2,
      'line-color': INTERNAL_EDGE,
      'underlay-color': INTERNAL_EDGE,
      'underlay-opacity': 0.1,
      'underlay-padding': 6,
    },
    'edge.muted-edge': { opacity: 0.05, 'line-opacity': 1 },
  }
  return Object.entries(rules).map(([selector, style]) => ({ selector, style }))
}

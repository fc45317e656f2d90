/** Names the maker's own build of the canvas component, in its manifests and in every check of them. */
export const CANVAS_COMPONENT_IDENTITY = {
  owner: 'TANSY',
  product: 'plotvane-canvas',
  trustRoot: 'tansy-cloud',
  feed: 'tansy-cloud',
}

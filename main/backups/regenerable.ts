/** Folders below the user-data directory whose files are made again when they are needed. */
export const REGENERABLE_STORAGE_PATHS: readonly string[] = [
  'data/asset-thumbnails-v1',
  'data/fanqie-trends-cache',
  'data/tidewren-canvas/vq-media-thumbnail-cache',
]

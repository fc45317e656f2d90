/** Folders below the user-data directory whose files are made again when they are needed. */
export const REGENERABLE_STORAGE_PATHS: readonly string[] = [
  'data/asset-thumbnails-v1',
  'data/fanqie-trends-cache',
  'data/tidewren-canvas/vq-media-thumbnail-cache',
]

/** Below the data folder: what the IP monitor has fetched. It grows by some hundred megabytes a day. */
export const IP_MONITOR_DATABASE = 'ip-monitor-v1.sqlite'

/** Below the data folder: where an archive is unpacked. It is in no backup, and no clean-up of caches may touch it. */
export const ARCHIVE_STAGING_FOLDER = 'archive-import-v1'

/** Beside the folders of projects: where the copy of one is made until it is whole. No project can have this id. */
export const UNFINISHED_COPIES = '.copying'

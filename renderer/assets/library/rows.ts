/** One line of the table view. */
export interface AssetLibraryRow {
  id: string
  /** The record or the scene family that the row stands for. */
  targetId: string
  targetKind: 'asset' | 'group'
  name: string
  /** Places the row under a parent. */
  hierarchy?: string
  /** Only rows of depth 0 can be selected. By default 1 with a hierarchy, else 0. */
  depth?: number
  type: string
  firstSeen: string
  episodes: string
  description: string
  summary: string
  status?: string
  tags?: readonly string[]
  images?: readonly string[]
}

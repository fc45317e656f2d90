import type { JimengTaskType } from './tasks'

/** A model of the author's own Jimeng account, as lists show it. */
export interface JimengLocalModel {
  id: string
  type: JimengTaskType
  name: string
  description: string
  resolutions: string[]
  /** In seconds; videos only. */
  maxDuration?: number
}

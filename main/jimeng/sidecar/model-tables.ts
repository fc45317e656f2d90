import type { JimengLocalModel } from '@shared/jimeng/models'

export const listJimengModels = (): JimengLocalModel[] => []

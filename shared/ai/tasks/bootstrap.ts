import type { OutlineNodeDraft } from '../writing-results'
import type { ProjectContext, Task } from './common'
import type { WorldviewDraft } from './story'

export interface BootstrapContext extends ProjectContext {
  projectPremise?: string
}

export interface SpiralSeedResult {
  protagonist: Record<'name' | 'coreDesire' | 'coreFlaw' | 'innerConflict', string>
  mainArc: Record<'premise' | 'centralQuestion' | 'endingDirection', string>
  worldRules: WorldviewDraft[]
}

export interface SpiralExpandResult {
  supportingCharacters: Record<'name' | 'role' | 'relationToProtagonist' | 'motivation', string>[]
  outlineBeats: (OutlineNodeDraft & { characterDriven: string })[]
  expandedWorldview: WorldviewDraft[]
}

export interface SpiralValidateResult {
  arcValidation: { isComplete: boolean; gaps: string[] }
  plotCausalChain: { isSound: boolean; breaks: string[] }
  settingConsistency: { isConsistent: boolean; contradictions: string[] }
  patches: {
    characterAdjustments: Record<'name' | 'field' | 'before' | 'after', string>[]
    outlineAdjustments: Record<'title' | 'field' | 'before' | 'after', string>[]
    worldviewAdditions: WorldviewDraft[]
  }
}

interface ExpandContext extends BootstrapContext {
  spiralSeedResult?: SpiralSeedResult
}

export interface BootstrapTasks {
  'project-bootstrap': Task<BootstrapContext, { worldviewEntries: WorldviewDraft[]; outlineItems: OutlineNodeDraft[] }>
  'spiral-seed': Task<BootstrapContext, SpiralSeedResult>
  'spiral-expand': Task<ExpandContext, SpiralExpandResult>
  'spiral-validate': Task<ExpandContext & { spiralExpandResult?: SpiralExpandResult }, SpiralValidateResult>
}

// Cuts a split document into production units. A layout that is not recognised gives warnings, never an error.
import { trimmedText } from '@shared/values'
import { stripClosingLines } from '../split-notices'
import { knownSplitSkill } from '../split-profiles'
import { compileAutomaticStoryboardSegments } from './automatic-layout'
import { compileWenxiUnits } from './generation-units'
import { judged, type LayoutCompiler } from './make-unit'
import { compileFenweiSegments, compileFineStoryboardSegments, compileSeedanceSegments } from './segment-layouts'
import { compileStageShots, compileVideoTable } from './shot-layouts'
import { compileShotlistSegments } from './shotlist-layout'
import { normalizeScriptSplitProductionText } from './source-text'
import type {
  ProductionDocument,
  ScriptSplitProductionCompilation,
  ScriptSplitProductionDocumentInput,
  ScriptSplitProductionProfile,
  ScriptSplitProductionUnit,
} from './types'

const COMPILERS: Record<ScriptSplitProductionProfile, LayoutCompiler> = {
  'automatic-storyboard-segment-v1': compileAutomaticStoryboardSegments,
  'video-table-row-v1': compileVideoTable,
  'fenwei-segment-v1': compileFenweiSegments,
  'seedance-segment-v1': compileSeedanceSegments,
  'fine-storyboard-segment-v1': compileFineStoryboardSegments,
  'wenxi-generation-unit-v1': compileWenxiUnits,
  'script-to-drama-segment-v1': compileWenxiUnits,
  'shotlist-segment-v1': compileShotlistSegments,
  'stage-shot-block-v1': compileStageShots,
  'skill-native-manual': ({ skillName, skillId }) =>
    judged([], [`Skill“${skillName || skillId}”尚未声明剧本工作室生产格式，请人工确认生产单元。`]),
}

export function resolveScriptSplitProductionProfile({ skillId }: { skillId: string }): ScriptSplitProductionProfile {
  return knownSplitSkill(skillId.trim().toLowerCase())?.units ?? 'skill-native-manual'
}

/** Headings may repeat, as when every scene counts its shots from 1, but units are chosen by id. */
function withDistinctUnitIds(units: readonly ScriptSplitProductionUnit[]): ScriptSplitProductionUnit[] {
  const seen = new Set<string>()
  return units.map((unit) => {
    if (seen.has(unit.id)) return { ...unit, id: `${unit.id}-at-${unit.number}` }
    seen.add(unit.id)
    return unit
  })
}

export function compileScriptSplitProductionDocument(
  input: ScriptSplitProductionDocumentInput,
): ScriptSplitProductionCompilation {
  const document: ProductionDocument = {
    documentId: trimmedText(input.documentId),
    title: trimmedText(input.title),
    contentText: stripClosingLines(normalizeScriptSplitProductionText(trimmedText(input.contentText))),
    sourceHash: trimmedText(input.sourceHash),
    skillId: trimmedText(input.skillId),
    skillName: trimmedText(input.skillName),
    skillVersion: trimmedText(input.skillVersion),
  }
  const profile = resolveScriptSplitProductionProfile(document)
  if (!document.documentId || !document.sourceHash || !document.skillId || !document.contentText) {
    return { profile, ...judged([], ['分镜文档缺少 documentId、sourceHash、skillId 或正文，无法安全导入。']) }
  }
  const compiled = COMPILERS[profile](document, profile)
  return { profile, ...compiled, units: withDistinctUnitIds(compiled.units) }
}

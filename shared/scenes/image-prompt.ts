// The prompt of a scene's picture: place, state, style, palette and layout.

import { isMwMidjourneyImageModel } from '@shared/images/models'
import type { SceneImageFacts } from '@shared/visual-style/asset-prompts/assembly'
import { compileSceneAssetPrompt, formatSceneFacts } from '@shared/visual-style/asset-prompts/scene'
import { SCENE_CLEAN_PLATE_RULE } from '@shared/visual-style/asset-prompts/surfaces'
import {
  buildSceneEraMaterialGuard,
  buildShortSceneEraGuard,
  sceneTimeInWorldview,
} from '@shared/visual-style/material-guards'
import { paletteHexValues } from '@shared/visual-style/palette-prompts'
import { joinLines, labelled, linesOf } from '@shared/visual-style/prompt-text'
import { sceneSafeProfile } from '@shared/visual-style/sanitizers'
import { buildSceneArtDirectionPrompt, sceneArtDesignText } from '@shared/visual-style/scene-art-prompts'
import { resolveSceneVisualStyleProfile } from '@shared/visual-style/style-prompts'
import { type PromptedScene, type SceneArtContext, type SceneSurroundings, withSceneArtDirection } from './art-context'
import { hasSceneGraphAutoSections, sceneDescriptionForImageMode, sceneStructureAndMaterials } from './auto-description'
import { interiorExteriorLabel, sceneTime, statedFact } from './fact-text'
import {
  FOUR_PANEL_SCENE_LAYOUT,
  NINE_GRID_SCENE_LAYOUT,
  type SceneImageMode,
  SINGLE_SCENE_LAYOUT,
} from './image-modes'
import { type EffectivePalette, effectivePaletteColorRule } from './palettes'
import { buildReferenceOnlySceneContent, isReferenceOnlyStyleMode } from './reference-only'
import { buildMidjourneyScenePrompt } from './short-prompt'
import type { SceneFamilyRecord } from './types'

/** Taken when a generation starts, so that later edits do not reach it. */
export interface SceneGenerationInput extends SceneSurroundings {
  projectTitle: string
  projectKind?: string
  unifiedStylePrefix: string
  /** The style references and the palette picture that go with the request. */
  styleReferencePaths: readonly string[]
  palette: EffectivePalette
  settings: { imageModel?: string }
}

interface Request {
  /** As it suits the image mode. */
  description: string
  layout: string
  scene: PromptedScene
  art: SceneArtContext
  input: SceneGenerationInput
}

const REFERENCE_ONLY_RULE =
  '第一张参考图是画风的唯一来源：严格沿用它的媒介、画法、材质表现、光影、色彩关系与完成度，但不复制其中的建筑、陈设、人物、构图或文字。下面的文字只规定要画的空间。'
const PALETTE_PICTURE_RULE = '参考图中的色卡只供取色，不得把色块、色值或标签画进场景。'

const listed = (...texts: (string | undefined)[]) => [...new Set(linesOf(...texts.map(statedFact)))].join('，')

function matchedSpaceOf({ name, familyRole }: PromptedScene, family?: SceneFamilyRecord) {
  const spaces = family?.spatialBlueprint.spaces.filter((space) => space.name) ?? []
  return (
    spaces.find((space) => [name, familyRole].includes(space.name)) ?? spaces.find((space) => name.includes(space.name))
  )
}

/** All that may tell the time and the means of a scene. */
function eraTextsOf(scene: PromptedScene, description: string, input: SceneGenerationInput): string {
  const { family } = input
  const blueprint = family?.spatialBlueprint
  const relatives = input.scenes.filter(({ familyId }) => familyId === family?.id)
  const texts = linesOf(
    linesOf(input.projectTitle, input.projectGenre, input.projectKind, input.unifiedStylePrefix),
    linesOf(family?.name, family?.description, family?.sharedVisualRules),
    linesOf(blueprint?.layoutPrompt, blueprint?.spatialRules, blueprint?.materialContinuityRules),
    blueprint?.spaces.flatMap((space) =>
      linesOf(space.name, space.role, space.position, space.connectedTo, space.entrances, space.materialRules),
    ),
    [...relatives, scene].flatMap(({ assetState: state, ...own }) => [
      ...linesOf(own.name, own.type, own.description, own.visualDescription, own.familyRole, own.tags),
      ...linesOf(
        state.stateLabel,
        state.plotPhase,
        state.timeState,
        state.spatialArrangement,
        state.livingStandard,
        state.productionUse,
      ),
    ]),
    description,
  )
  return joinLines(texts)
}

const worldviewOf = ({ worldviewEntries }: SceneGenerationInput) =>
  joinLines(worldviewEntries.map(({ title, content }) => `${title}：${content}`))

export const buildSceneEraMaterialGuardText = (...of: Parameters<typeof eraTextsOf>): string =>
  buildSceneEraMaterialGuard(eraTextsOf(...of), worldviewOf(of[2]))

const timeLine = ({ scene, description, input }: Request) =>
  labelled('故事的时代', sceneTimeInWorldview(eraTextsOf(scene, description, input), worldviewOf(input)))

function imageFactsOf({ name, type, assetState, sceneFacts: facts }: PromptedScene): SceneImageFacts {
  return {
    locationTime: listed(
      name,
      type,
      interiorExteriorLabel(facts?.interiorExterior),
      sceneTime({ assetState, sceneFacts: facts }),
    ),
    spatialSkeleton: assetState.spatialArrangement === name ? '' : assetState.spatialArrangement,
    materials: facts?.colorAndMaterial,
    fixtures: facts?.keyFixtures.join('、'),
    foreground: facts?.foreground,
    midground: facts?.midground,
    background: facts?.background,
    lighting: facts?.lighting,
  }
}

function familyLines({ scene, input: { family } }: Request): string[] {
  const space = matchedSpaceOf(scene, family)
  return [
    labelled('所属场景族组', family && listed(family.name, scene.familyRole)),
    labelled('族组共享视觉规则', family?.sharedVisualRules),
    labelled('族组空间规则', family?.spatialBlueprint.spatialRules),
    labelled('族组材质连续性', family?.spatialBlueprint.materialContinuityRules),
    labelled('本空间的方位', space?.position),
    labelled('本空间的出入口', space?.entrances.join('、')),
    labelled('本空间的固定物件', space?.keyProps.join('、')),
  ]
}

function stateLines({ scene: { assetState: state }, art }: Request): string[] {
  const base = sceneStructureAndMaterials(art.sceneBaseVisualDescription)
  return [
    state.isBaseState
      ? '当前为基础状态：画这个空间平日稳定的样子，不提前出现后续剧情造成的变化。'
      : labelled('当前为变化状态（描述中的时间、光线等与此不同处，以此为准）', state.stateLabel),
    labelled('生活水准', statedFact(state.livingStandard)),
    labelled('基础状态（只继承空间结构、固定陈设与材质；时间、天气和变化以当前状态为准）', base),
    labelled('保持不变', state.stableElements.join('、')),
    labelled('本状态变化', state.changedElements.join('、')),
    labelled('不得出现', state.forbiddenFutureElements.join('、')),
  ]
}

function paletteLines({ palette, styleReferencePaths }: SceneGenerationInput): string[] {
  return [
    effectivePaletteColorRule(palette),
    styleReferencePaths.includes(palette.imagePath) ? PALETTE_PICTURE_RULE : '',
  ]
}

function referenceOnlyPrompt({ description, layout, scene, art, input }: Request): string {
  const content = buildReferenceOnlySceneContent({
    ...scene.assetState,
    sceneName: scene.name,
    sceneType: scene.type,
    familyRole: scene.familyRole,
    stateLabel: scene.assetState.isBaseState ? '' : scene.assetState.stateLabel,
    time: sceneTime(scene),
    productionUse: scene.assetState.isBaseState ? scene.assetState.productionUse : '',
    description: scene.description,
    visualDescription: description,
    matchedSpace: matchedSpaceOf(scene, input.family),
    sceneFacts: scene.sceneFacts,
  })
  const design = buildSceneArtDirectionPrompt(art.sceneArtDirection, 'compact-image')
  return joinLines([REFERENCE_ONLY_RULE, ...content, design, ...paletteLines(input), layout, SCENE_CLEAN_PLATE_RULE])
}

/** What matters most stands first, since each half is cut to its budget. */
function shortPrompt(request: Request): string {
  const { description, scene, art, input } = request
  const direction = art.sceneArtDirection
  const profile = input.profile && sceneSafeProfile(resolveSceneVisualStyleProfile(input.profile, direction))
  const { isBaseState, stateLabel, changedElements } = scene.assetState
  const colours = paletteHexValues(input.palette.prompt).join(' ')
  const place = sceneDescriptionForImageMode(description, 'nine-grid').replace(/【负面提示词】[\s\S]*/, '')
  return buildMidjourneyScenePrompt({
    scenePrompt: joinLines([
      `${listed(scene.name, isBaseState ? '' : stateLabel, sceneTime(scene))}。`,
      timeLine(request),
      buildShortSceneEraGuard(eraTextsOf(scene, description, input), worldviewOf(input)),
      labelled('本状态变化', changedElements.join('、')),
      place,
      formatSceneFacts({ ...imageFactsOf(scene), locationTime: '' }),
      labelled('族组共享视觉规则', input.family?.sharedVisualRules),
    ]),
    stylePrompt: joinLines(
      linesOf(
        input.unifiedStylePrefix,
        labelled('配色', colours),
        profile?.sharedPrompt,
        direction && sceneArtDesignText(direction),
        profile?.scene.lighting,
        profile?.scene.palette,
      ),
    ),
  })
}

function fullPrompt(request: Request): string {
  const { description, layout, scene, art, input } = request
  return compileSceneAssetPrompt({
    profile: withSceneArtDirection(input.profile, art.sceneArtDirection),
    legacyPrefix: input.unifiedStylePrefix,
    sceneArtDirection: art.sceneArtDirection,
    sceneFacts: imageFactsOf(scene),
    names: linesOf(scene.name, input.family?.name),
    facts: [
      // Without a profile the compiler leaves the scene facts out.
      input.profile ? '' : formatSceneFacts(imageFactsOf(scene)),
      timeLine(request),
      ...familyLines(request),
      ...stateLines(request),
    ],
    guard: labelled('时代与材料护栏', buildSceneEraMaterialGuardText(scene, description, input)),
    assetDescription: labelled('场景视觉描述', description),
    referenceCount: input.styleReferencePaths.filter((path) => path !== input.palette.imagePath).length,
    outputPrompt: [...paletteLines(input), layout],
  })
}

export function buildSceneImagePromptFromVisual(
  visualDescription: string,
  mode: SceneImageMode,
  scene: PromptedScene,
  art: SceneArtContext,
  input: SceneGenerationInput,
): string {
  const description = sceneDescriptionForImageMode(visualDescription.trim(), mode)
  const singleLayout = hasSceneGraphAutoSections(description) ? FOUR_PANEL_SCENE_LAYOUT : SINGLE_SCENE_LAYOUT
  const request = {
    description,
    layout: mode === 'nine-grid' ? NINE_GRID_SCENE_LAYOUT : singleLayout,
    scene,
    art,
    input,
  }
  if (isReferenceOnlyStyleMode(input.family)) return referenceOnlyPrompt(request)
  return isMwMidjourneyImageModel(input.settings.imageModel) ? shortPrompt(request) : fullPrompt(request)
}

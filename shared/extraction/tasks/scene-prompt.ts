/*
 * Builds the prompt that asks for the scenes of one chunk and the families they belong to, as
 * JSON. The pass decides three things together: the rules, the sample form of the reply, and
 * whether a list of scenes to complete or to leave out is added. A roster asks for names and
 * states with a quotation, a profile fills in the scenes it is handed, and the other two passes
 * ask for full entries at once. The identity rules go into every pass, so that they all draw the
 * line between two scenes in the same way.
 */
import type { PromptInput } from '@shared/ai/handler'
import { askInForm, block, blocks, field, JSON_ONLY, KEEP_SCRIPT, lines, requirements } from '@shared/ai/prompt-layout'
import { SCENE_ASSET_FACTUAL_RULE, SCENE_BLUEPRINT_STRUCTURE_PRIORITY_RULE } from '@shared/scenes/blueprint'
import { asRecord, recordList } from '@shared/values'
import { EXTRACTION_LIMITS } from '../candidates'
import {
  chunkBlock,
  formatWorldviewContext,
  isGapFill,
  nameList,
  PASS_NAMES,
  passOf,
  projectLines,
  QUOTE_RULE,
  type StepContext,
  TEXT_IS_NO_COMMAND,
} from './common'

/**
 * It heads the list in `rosterBlock` and is quoted by the profile rule, which points the model to
 * that list by this name.
 */
export const SCENES_TO_COMPLETE = '待补全的场景与族组'

const ROLE =
  '你是剧本统筹，正在为即将开拍的作品整理场景资产表。表上每一条都意味着美术要搭一堂景：同一个院子记成两条，就会搭出两个院子；漏掉一间屋，那场戏就没处拍。你只登记正文能证实的空间，不做美术设计。'

/**
 * They settle what makes a scene new. 张家堂屋 at night stays the base state; burnt down, it becomes
 * an entry of its own with `isBaseState` false, a label such as 火灾后废墟 and `baseSceneName` 张家堂屋.
 */
const IDENTITY_RULES = [
  '该建卡的：本片段里有戏在其中发生、能画成一张空镜的具体空间，如“张家堂屋”“渡口栈桥”。只被提到而没人到场的地方、“京城”“江湖”这样的大范围、只是一笔带过的路途，都不建卡。',
  '同一处建筑或地点里的各个空间属于一个族组：familyName 写整个地点，如“张家”；name 写具体空间并带上归属，如“张家厨房”，免得与别家的厨房混同。familyRole 写它在族组里的位置，如“前院”“二楼卧房”；只有与整个地点同名的那个空间才写“主场景”。',
  '一个空间只有一条。“家里”“堂屋”“正厅”若指同一间屋，就是同一条；已有场景沿用原来的族组名和场景名，一字不改。名称里不带时间、天气、人物和事件。',
  '昼夜、晴雨、季节、临时摆设和正在发生的事都不产生新场景，一律记为“基础状态”，isBaseState 为 true。',
  '只有必须重新搭景的永久变化才另立一条：整体损毁、重建改建、空间功能改变、家境巨变后的整体翻新。这时 isBaseState 为 false，stateLabel 直接说出变化，如“火灾后废墟”“重建后”，baseSceneName 写原场景的名字，inheritedFromSceneName 写紧挨着的上一个状态的场景名。后来的变化不得写进基础状态。',
  'importance：core 是主线反复回到的地方；recurring 是多次出现或承载重要转折的地方；其余为 minor。',
  QUOTE_RULE,
  KEEP_SCRIPT,
]

const PROFILE_RULES = [
  SCENE_ASSET_FACTUAL_RULE,
  SCENE_BLUEPRINT_STRUCTURE_PRIORITY_RULE,
  '场景的 description 不超过 180 字：室内还是室外、大小、出入口、固定陈设、材质与新旧。场景和族组的说明会直接用于作图，正文没有交代的方面略去不提，不要写“未指定”“未交代”来凑数。spatialArrangement 写方位关系；livingStandard 写正文显出的贫富与维护状况，只有这一项在没有依据时填“未指定”。不写生图提示词、镜头和光影设计。',
  '族组的 description 写整个地点是什么、归谁；sharedVisualRules 写各空间共有的建筑形制与材料；spatialBlueprint 只列正文出现过的空间及其连通关系，没交代的方位留空；baseSceneName 写最能代表这个地点的场景。',
]

/**
 * `readRosterReply` takes a reply as complete unless it says exactly false, so the model has to be
 * told when to say so. The profile pass goes without this rule, because its list already fixes the
 * number of entries.
 */
const COMPLETE_RULE = '该登记的都已写出时 complete 为 true；只有确实还有场景因条数上限没写出，才为 false。'

/**
 * The keys are the values `passOf` can return, and `PASS_NAMES` has the same ones. A new pass
 * needs an entry in both, and `passOf` must list it too, or it is treated as primary.
 */
const PASS_RULES = {
  roster: [
    `本轮只点名：跟着人物的脚步通读，每换一处地方就核对一次，列出所有该建卡的场景和它们的族组，各至多 ${EXTRACTION_LIMITS.rosterScenes} 条。已有场景只要在本片段出现，也要列出。`,
    '每条只写名称、族组、状态和一条证据，不写描述与蓝图。没有场景就返回空数组。',
    COMPLETE_RULE,
  ],
  profile: [
    `本轮只为“${SCENES_TO_COMPLETE}”写档案：名单上的每个场景、每个族组各返回一条；name、familyName、stateLabel 和 isBaseState 照抄，不增、不减、不合并。材料少的写短，不要略过。每个场景 1 到 4 条证据。`,
    ...PROFILE_RULES,
  ],
  primary: [
    `本轮一次写出场景、族组及其档案，场景至多 ${EXTRACTION_LIMITS.scenes} 条。`,
    ...PROFILE_RULES,
    COMPLETE_RULE,
  ],
  'coverage-audit': [
    `本轮是复核：重读本片段，只返回排除名单之外的场景，至多 ${EXTRACTION_LIMITS.scenes} 条。重点看过场里有对话的门口、走廊和车船内部，回忆与梦境中的地点，以及损毁或重建后的状态。`,
    '门槛与首轮相同，不为凑数放宽；已登记空间的另一种叫法或其中一角不是遗漏。没有遗漏是正常结果，返回空数组即可。',
    ...PROFILE_RULES,
    COMPLETE_RULE,
  ],
}

const sourceRefs = [{ chapterTitle: '', snippet: '', reason: '' }]
const ROSTER_STATE = { stateLabel: '基础状态', isBaseState: true, baseSceneName: '', inheritedFromSceneName: '' }

const ROSTER_SCENE = {
  name: '',
  type: '',
  familyName: '',
  familyRole: '',
  assetState: ROSTER_STATE,
  evidence: [{ chapterTitle: '', snippet: '' }],
  importance: 'core | recurring | minor',
  confidence: 0.9,
}

const ROSTER_REPLY = {
  complete: true,
  sceneFamilies: [{ name: '', baseSceneName: '', sourceRefs }],
  scenes: [ROSTER_SCENE],
}

/**
 * These are the members `readSpace` reads; one added here is lost until it is read there as well.
 */
const SPACE = {
  id: '',
  name: '',
  role: '',
  position: '',
  connectedTo: [],
  entrances: [],
  keyProps: [],
  materialRules: [],
}

/**
 * The full form extends the roster form. `ROSTER_SCENE` has to be spread first, so that the longer
 * `assetState` below replaces the short one and not the reverse.
 */
const FULL_REPLY = {
  complete: true,
  sceneFamilies: [
    {
      name: '',
      description: '',
      sharedVisualRules: '',
      spatialBlueprint: { layoutPrompt: '', spatialRules: '', materialContinuityRules: '', spaces: [SPACE] },
      baseSceneName: '',
      sourceRefs,
    },
  ],
  scenes: [
    {
      ...ROSTER_SCENE,
      assetCode: '',
      generateAssetImage: true,
      description: '',
      assetState: {
        ...ROSTER_STATE,
        plotPhase: '',
        timeState: '未指定',
        spatialArrangement: '',
        livingStandard: '',
        productionUse: '基础场景图',
      },
      firstSeenTitle: '',
      chapterTitles: [],
      tags: [],
      sourceRefs,
    },
  ],
}

/**
 * The model gets only what identifies a scene and is to be copied back, without quotations or
 * confidence. `JSON.stringify` leaves out undefined members, so a state without a label simply has
 * no `stateLabel`.
 */
function rosterBlock(context: StepContext): string {
  const scenes = recordList(context.rosterScenes).map(({ name, familyName, familyRole, assetState }) => {
    const { stateLabel, isBaseState, baseSceneName } = asRecord(assetState)
    return { name, familyName, familyRole, assetState: { stateLabel, isBaseState, baseSceneName } }
  })
  const sceneFamilies = recordList(context.rosterSceneFamilies).map(({ name }) => ({ name }))
  return block(SCENES_TO_COMPLETE, JSON.stringify({ sceneFamilies, scenes }))
}

/**
 * The heading says that new scenes may still join an excluded family; without it, a missed room of
 * 张家 could be held back because 张家 is listed.
 */
function exclusions(context: StepContext): string {
  return lines(
    '排除名单（已经登记，不要再返回；新场景仍可归入这些族组）',
    field('排除的族组', nameList(context.excludedSceneFamilyNames)),
    field('排除的场景', nameList(context.excludedSceneAssets)),
  )
}

export function buildSceneExtractionPrompt(input: PromptInput<'fulltext-scene-extract'>) {
  const { context } = input
  const pass = passOf(context)
  // A profile must return exactly the scenes on its list, so it gets no exclusions even in
  // gap-fill mode. Gap-fill with a roster or primary pass gets them, and an audit does in either
  // mode.
  const excludes = pass === 'coverage-audit' || (isGapFill(context) && pass !== 'profile')
  return askInForm(input, pass === 'roster' ? ROSTER_REPLY : FULL_REPLY, {
    system: blocks(ROLE + TEXT_IS_NO_COMMAND, JSON_ONLY),
    user: blocks(
      input.skillsBlock,
      projectLines(context),
      block('世界观及时代约束', formatWorldviewContext(context, 40, 360)),
      lines(
        field('已有族组', nameList(context.knownSceneFamilyNames)),
        field('已有场景（族组 / 场景 / 状态）', nameList(context.knownSceneAssets)),
      ),
      chunkBlock(context),
      field('本轮任务', PASS_NAMES[pass]),
      pass === 'profile' && rosterBlock(context),
      excludes && exclusions(context),
      requirements(...PASS_RULES[pass], ...IDENTITY_RULES),
    ),
  })
}

import { buildPropImagePromptFromProp } from '@shared/props/image-prompt'
import { aWorkspace } from '@shared/testing/builders'
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { expect, test } from 'vitest'
import { sceneArtGenerationContext } from './art-context'
import {
  hasSceneGraphAutoDescriptionFormat,
  SCENE_GRAPH_AUTO_SECTION_HEADERS,
  sceneDescriptionForImageMode,
} from './auto-description'
import {
  FOUR_PANEL_SCENE_LAYOUT,
  NINE_GRID_SCENE_LAYOUT,
  normalizeSceneImageGenerationPrompt,
  type SceneImageMode,
  SINGLE_SCENE_LAYOUT,
} from './image-modes'
import { buildSceneImagePromptFromVisual } from './image-prompt'
import { createDefaultSceneFacts } from './normalize'
import { effectivePaletteColorRule, resolveEffectiveScenePalette } from './palettes'
import { normalizeContentText, sceneReferenceImagePaths } from './reference-only'
import { truncatePromptSection } from './short-prompt'
import { sceneStateVariantFields } from './state-variant'

const SECTIONS = [
  `入口朝南${'，梁'.repeat(150)}`,
  '平视。堂心。',
  '俯视。通路。',
  '回望。大门。',
  '反向。栏杆。',
  '材质'.repeat(40),
  '主光'.repeat(40),
  `禁止下雨，九宫格分隔线、字幕，${'现代建筑'.repeat(20)}`,
]
const AUTO = `无人物空场景，四宫格。${SCENE_GRAPH_AUTO_SECTION_HEADERS.map((header, index) => header + SECTIONS[index]).join('\n')}`

test.each([
  ['as it should be', `\n${AUTO}`, true],
  ['too short', AUTO.replaceAll('，梁', ''), false],
  ['with a header twice', `${AUTO}【材质与渲染】`, false],
  ['with a view of one sentence', AUTO.replace('回望。', '回望，'), false],
  ['naming the board too late', `${AUTO.replace('四宫格', '')}四宫格`, false],
  ['with a thin section', AUTO.replace('主光主光', '主光'), false],
])('an auto description %s', (_, text, passes) => expect(hasSceneGraphAutoDescriptionFormat(text)).toBe(passes))

test('a change of state is no ban', () => {
  const [scene] = aWorkspace({ sceneLocations: [{ id: 's', name: '客栈', visualDescription: AUTO }] }).sceneLocations
  const { visualDescription } = sceneStateVariantFields(scene!, '雨夜', [])
  expect(sceneDescriptionForImageMode(visualDescription, 'nine-grid')).toMatch(
    /雨夜[\s\S]*【负面提示词】禁止下雨，(现代建筑)+$/,
  )
})

test('a nine-grid drops the four views, and the bans on boards', () => {
  expect(sceneDescriptionForImageMode(AUTO, 'nine-grid')).toMatch(
    /^【固定场景结构】[^。]+【负面提示词】禁止下雨，(现代建筑)+$/,
  )
})

const profile = createBuiltInVisualStyleProfile('default')

const FACTS = ['檐下水帘', '长案', '楼梯口', '乌木柜台', '青砖地']

function promptOf(
  description: string,
  mode: SceneImageMode,
  { imageModel = '', referenceOnly = false, isStyled = true } = {},
) {
  const { sceneFamilies, sceneLocations } = aWorkspace({
    sceneFamilies: [
      {
        id: 'f',
        name: '客栈',
        colorPaletteMode: 'override',
        colorPaletteImages: ['assets/p.png'],
        colorPalettePrompt: '一、主色 #112233\n## **四、画成色块**',
      },
    ],
    sceneLocations: [
      { id: 'base', familyId: 'f', name: '客栈', visualDescription: AUTO },
      {
        id: 'rain',
        familyId: 'f',
        name: '客栈-雨夜',
        sceneFacts: {
          ...createDefaultSceneFacts(),
          foreground: FACTS[0],
          midground: FACTS[1],
          background: FACTS[2],
          keyFixtures: [FACTS[3]],
          colorAndMaterial: FACTS[4],
        },
      },
    ],
  })
  const stored = sceneLocations[1]!
  const scene = {
    ...stored,
    assetState: { ...stored.assetState, isBaseState: false, baseSceneId: 'base', stateLabel: '雨夜' },
  }
  const spatialBlueprint = {
    ...sceneFamilies[0]!.spatialBlueprint,
    ...(referenceOnly && { referenceStyleMode: 'reference-only' as const }),
  }
  const family = { ...sceneFamilies[0]!, spatialBlueprint }
  const surroundings = {
    family,
    profile: isStyled ? profile : null,
    scenes: sceneLocations,
    projectGenre: '武侠',
    worldviewEntries: [],
  }
  return buildSceneImagePromptFromVisual(description, mode, scene, sceneArtGenerationContext(scene, surroundings), {
    ...surroundings,
    projectTitle: '雾港',
    unifiedStylePrefix: '檐下挂铃',
    styleReferencePaths: ['assets/r.png', 'assets/p.png'],
    palette: resolveEffectiveScenePalette(scene, family, profile),
    settings: { imageModel },
  })
}

test('a place is designed by what its description says first, whatever else its card holds', () => {
  const { sceneLocations: scenes } = aWorkspace({
    sceneLocations: [{ id: 's', name: '顾家客厅', description: '顾家别墅一楼的客厅，水晶吊灯' }],
  })
  const surroundings = { scenes, profile: null, projectGenre: '现代言情', worldviewEntries: [] }
  expect(sceneArtGenerationContext(scenes[0], surroundings).sceneArtDirection?.presetId).toBe('luxury')
})

function promptOfPropInScene() {
  const workspace = aWorkspace({
    sceneLocations: [{ id: 's', name: '客栈', visualDescription: AUTO }],
    propItems: [{ id: 'bell', name: '铜铃', sceneLocationId: 's' }],
  })
  return buildPropImagePromptFromProp(workspace.propItems[0]!, { ...workspace, profile, referenceCount: 0 })
}

// What the prompt holds, and what it must not.
test.each<[string, string, string[], string[]]>([
  [
    'a single picture',
    promptOf('雨打门槛', 'single'),
    [
      '雨打门槛',
      profile.scene.lighting,
      '武侠江湖',
      '当前生效色卡：客栈色卡',
      '#112233',
      '入口朝南',
      '前现代场所',
      '已提供 1 张',
      '檐下挂铃',
      SINGLE_SCENE_LAYOUT,
    ],
    ['画成色块', '禁止下雨', '左上角'],
  ],
  ['an auto description', promptOf(AUTO, 'single'), [FOUR_PANEL_SCENE_LAYOUT], [SINGLE_SCENE_LAYOUT]],
  ['a nine-grid', promptOf(AUTO, 'nine-grid'), [NINE_GRID_SCENE_LAYOUT], ['四宫格']],
  ['a prop in the scene', promptOfPropInScene(), ['入口朝南'], ['四宫格', '左上角', '禁止下雨']],
  [
    'reference-only style',
    promptOf('电影级雨打门槛', 'single', { referenceOnly: true }),
    ['- 当前状态：雨夜', '- 雨打门槛', '#112233'],
    [profile.sharedPrompt, '媒介硬锁'],
  ],
  [
    'a short prompt',
    promptOf('雨打门槛 --no rain', 'single', { imageModel: 'mw::midjourney-v7' }),
    ['雨打门槛', '#112233', '檐下挂铃', '前现代场所'],
    // It draws what a ban names.
    ['--', '负面约束', '电灯'],
  ],
])('the prompt of %s', (_, prompt, held, absent) => {
  expect(held.filter((text) => !prompt.includes(text))).toEqual([])
  expect(absent.filter((text) => prompt.includes(text))).toEqual([])
})

test.each([
  ['with a style', {}, FACTS],
  ['without one', { isStyled: false }, FACTS],
  ['for a model that reads little', { imageModel: 'mw::midjourney-v7' }, FACTS],
  ['in reference-only style, but for the colours', { referenceOnly: true }, FACTS.slice(0, 4)],
])("an author's facts reach the prompt %s", (_, options, facts) => {
  const prompt = promptOf('雨打门槛', 'single', options)
  expect(facts.filter((fact) => !prompt.includes(fact))).toEqual([])
})

test('a tidy farmhouse is not drawn with the damage that the guard itself speaks of', () => {
  expect(promptOf('整洁的农家小院，一棵枣树', 'single')).toContain('资料没有写明损坏')
  expect(promptOf('农家小院，东墙坍塌', 'single')).toContain('资料写明的破损')
})

test.each(['四、画成色块', '（四）画成色块', '第四部分：画成色块', '### 4. 色板资产图提示词', '【Negative Prompt】'])(
  'no scene is told to be a palette card, under whatever heading the plan describes it: %s',
  (heading) => {
    const colours = '二、色板\n4. 高光色 #FFEEDD\n三、规则\n第四，点缀色只给灯笼\n四角压暗'
    const prompt = `${colours}\n${heading}\n11个等大的色块`
    const rule = effectivePaletteColorRule({ source: 'family', label: '客栈色卡', prompt, imagePath: 'p' })
    expect(rule.slice(rule.indexOf('\n') + 1)).toBe(colours)
  },
)

test('the host asks for the board once', () => {
  const prompt = promptOf('厅堂', 'nine-grid')
  expect(normalizeSceneImageGenerationPrompt(prompt, true)).toBe(prompt)
  expect(normalizeSceneImageGenerationPrompt('厅堂', true)).toContain(NINE_GRID_SCENE_LAYOUT)
})

test('reference-only style sends one reference and the palette, and says nothing of the camera', () => {
  expect(sceneReferenceImagePaths(['', 'p', 'a', 'b'], 'p', true)).toEqual(['a', 'p'])
  expect(() => sceneReferenceImagePaths(['p'], 'p', true)).toThrow('色卡不能代替风格参考图')
  expect(normalizeContentText('从正文中提取的场景节点。')).toBe('')
  expect(normalizeContentText('，35mm f/1.8 “长廊”（暖光线） ，，、石阶；')).toBe('长廊、石阶')
})

test.each([
  ['一二三四五。六七八九十', '一二三四五。…'],
  ['一二三。四五六七八九十', '一二三。四五六…'],
])('%s is cut to %s', (text, cut) => expect(truncatePromptSection(text, 8)).toBe(cut))

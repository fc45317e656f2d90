import { characterCanvasStyleForPrompt } from '@shared/characters/image-prompt'
import { describe, expect, test } from 'vitest'
import { applyVisualStyleAnalysis, parseVisualStyleAnalysisResponse } from '../analysis'
import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile } from '../built-in-presets'
import { canvasImageStyles } from '../canvas-styles'
import { CHARACTER_ASSET_SHEET_PROMPT } from '../character-prompts'
import { applyImageContentReview } from '../content-review'
import { createCustomVisualStyleProfile } from '../custom-profile'
import { characterAssetPromptLayoutMismatch, characterCrowdPromptLayoutMismatch } from '../layout-checks'
import { adoptAnalyzedVisualStyle } from '../profile-changes'
import { describeMedium } from '../style-prompts'
import { compileCharacterAssetPrompt, compileCrowdAssetPrompt, crowdPromptScale } from './character'
import { compilePropAssetPrompt } from './prop'
import { compileSceneAssetPrompt, formatSceneFacts, SCENE_MEDIA_LOCKS } from './scene'
import { SCENE_CLEAN_PLATE_RULE, sceneHasExplicitSurfaceDistressIntent } from './surfaces'

const profile = createBuiltInVisualStyleProfile('default')

describe('characters', () => {
  test('a prompt is description, style and sheet, and nothing else', () => {
    const prompt = compileCharacterAssetPrompt({
      profile,
      assetDescription: '白发老者',
      characterCanvasStyle: { prompt: ' 水墨 ' },
    })
    expect(prompt).toBe(`白发老者\n\n水墨\n\n${CHARACTER_ASSET_SHEET_PROMPT}`)
    expect(compileCharacterAssetPrompt({ assetDescription: '白发老者', referenceCount: 1 })).toContain('不是修改参考图')
    expect(characterAssetPromptLayoutMismatch(prompt, 'human')).toBe('')
    expect(characterAssetPromptLayoutMismatch(prompt, 'non-human')).not.toBe('')
    expect(characterCrowdPromptLayoutMismatch(prompt)).not.toBe('')
  })

  test.each([compileCharacterAssetPrompt, compileCrowdAssetPrompt])(
    'white clothes get a grey ground: %o',
    (compile) => {
      expect(compile({ assetDescription: '一身白色长袍' })).not.toMatch(/纯白色无缝背景|纯白背景/)
    },
  )

  test.each([
    ['约200人', 'dozens'],
    ['上百名弟子', 'hundreds'],
    ['三百人', 'standard'],
    ['共12人，都是活了数千年的长老', 'standard'],
  ])(
    '%s is a crowd of %s, and no fixed text of a crowd or a creature is one that the host refuses',
    (assetDescription, scale) => {
      expect(crowdPromptScale({ assetDescription })).toBe(scale)
      const characterCanvasStyle = {
        prompt: applyImageContentReview(canvasImageStyles.map(({ prompt }) => prompt).join(), true),
      }
      const creature = { assetDescription, characterCanvasStyle, visualForm: 'non-human' } as const
      const prompts = [
        compileCharacterAssetPrompt({ ...creature, outputPrompt: CHARACTER_ASSET_SHEET_PROMPT }),
        compileCrowdAssetPrompt(creature),
        compileCrowdAssetPrompt({ ...creature, visualForm: 'human' }),
      ].join()
      expect(
        characterAssetPromptLayoutMismatch(prompts, 'non-human') + characterCrowdPromptLayoutMismatch(prompts),
      ).toBe('')
    },
  )
})

describe('scenes and props', () => {
  const texts = { facts: '事实', assetDescription: '描述', outputPrompt: '版式', legacyPrefix: '前缀' }

  test('the parts stand in their order, with and without a profile', () => {
    const lock = SCENE_MEDIA_LOCKS['stylized-3d']
    const styled = [
      '^事实',
      '画法真相源',
      `媒介硬锁：${lock}`,
      '场景风格：',
      '参考图规则',
      '\n描述',
      '已提供 2 张',
      '\n版式',
      '负面约束：',
      '高级局部覆盖：前缀',
      SCENE_CLEAN_PLATE_RULE,
      `\n${lock}$`,
    ]
    expect(compileSceneAssetPrompt({ ...texts, profile, referenceCount: 2 })).toMatch(
      new RegExp(styled.join('.*'), 's'),
    )
    expect(compilePropAssetPrompt(texts)).toBe('前缀\n事实\n描述\n版式\n高级局部覆盖：前缀')
    expect(formatSceneFacts({ background: '远山' })).toBe('前景：未指定；中景：未指定；后景：远山')
  })

  test('a custom style says itself whether it is 2D or 3D, and the others keep to their medium', () => {
    const custom = createCustomVisualStyleProfile(createBuiltInVisualStyleProfile('guoman-semi-real'))
    const drawn = { ...custom, sharedPrompt: '二维国风漫画，墨线勾边。', negativePrompt: '水印' }
    const scene = { ...custom.scene, prompt: '墨线勾边的空间' }
    const prompt = compileSceneAssetPrompt({ profile: { ...drawn, scene }, referenceCount: 2 })
    expect(prompt).not.toMatch(/3D|CG|粗糙度|不得成为.*二维/)
    expect(prompt).toMatch(/不得成为真人实拍、照片或建筑效果图。$/)
    expect(describeMedium(drawn)).toBe('二维国风漫画，墨线勾边（风格化动画）')
    const peopleOf = (sharedPrompt: string) => characterCanvasStyleForPrompt({ ...custom, sharedPrompt })?.name
    expect(['二维国风漫画。', '水墨动画。', '三维动画，水墨色调。', '柔和的光。'].map(peopleOf)).toEqual([
      ...['赛璐璐动画', '水墨淡彩', '国漫半写实', '国漫半写实'],
    ])

    const filmed = createCustomVisualStyleProfile(undefined, '真人实拍')
    for (const style of [filmed, ...BUILT_IN_VISUAL_STYLE_PRESETS.map(({ create }) => create())])
      expect(compileSceneAssetPrompt({ profile: style }), style.name).toContain(SCENE_MEDIA_LOCKS[style.renderMode])
  })

  test('an animated prop loses the wording of photography, but stays what it is', () => {
    const prompt = compilePropAssetPrompt({
      profile,
      assetDescription: '一张旧照片，产品摄影，不要棚拍',
      referenceCount: 3,
    })
    expect(prompt).toContain('一张旧照片，道具设定图，不要棚拍\n已提供 3 张已批准的项目视觉圣经参考图')
    expect(prompt).not.toContain('媒介硬锁')
  })

  test.each([compilePropAssetPrompt, compileSceneAssetPrompt])('a name is never rewritten: %o', (compile) => {
    const prompt = compile({
      profile,
      facts: ['名称：粗布包袱', '朴素真实馆'],
      names: ['朴素真实馆', '粗布包袱'],
      assetDescription: '粗布衣',
    })
    expect(prompt).toMatch(/粗布包袱\n朴素真实馆.*天然纤维织物衣/s)
  })

  test.each([
    ['东墙坍塌', true],
    ['厨房的墙面熏黑', true],
    ['山中破庙', true],
    ['厅堂明亮，没有破败', false],
    ['厅堂明亮\n【负面提示词】禁止人物，废墟，锈迹', false],
  ])('%j asks for wear: %s', (assetDescription, wanted) => {
    expect(sceneHasExplicitSurfaceDistressIntent({ assetDescription })).toBe(wanted)
  })
})

describe('an analysis', () => {
  const scene = { prompt: '墙面做旧', lighting: '光', palette: '色', atmosphere: '气', camera: '镜' }
  const character = { prompt: '人', skin: '真实皮肤纹理', hair: '发', costume: '衣' }
  const whole = {
    name: '名',
    renderMode: 'live-action',
    sharedPrompt: '共',
    negativePrompt: '负',
    scene,
    character,
    propPrompt: '物',
    palettePrompt: '卡',
  }
  const parse = (reply: object, wish?: string) =>
    parseVisualStyleAnalysisResponse(`好的：\n\`\`\`json\n${JSON.stringify(reply)}\n\`\`\``, wish)

  test('follows the wish before the model', () => {
    expect(parse(whole, '废土做旧风')).toMatchObject({ renderMode: 'live-action', scene, character })
    const animated = parse(whole, '三维动画风格')
    expect(animated).toMatchObject({ renderMode: 'stylized-3d', character: { skin: '动画电影式概括皮肤质感' } })
    expect(animated.scene.prompt).not.toContain('做旧')
  })

  test('leaves as it is what the model has not written', () => {
    const projectPalette = { prompt: '旧', imagePath: '', enabled: true, sourceReferenceCount: 1, updatedAt: '' }
    const current = { ...profile, projectPalette }
    const partial = parse({ ...whole, character: null, scene: { ...scene, camera: ' ' }, palettePrompt: '' })
    const analyzed = applyVisualStyleAnalysis(current, partial)
    expect(analyzed).toMatchObject({
      sharedPrompt: '共',
      character: { hair: profile.character.hair },
      scene: { lighting: '光', camera: profile.scene.camera },
    })
    expect(adoptAnalyzedVisualStyle(analyzed, current).projectPalette).toBe(projectPalette)
    expect(() => parse({ name: '名' })).toThrow('视觉模型的回答里没有视觉风格')
    expect(() => parseVisualStyleAnalysisResponse('看不清')).toThrow('视觉模型没有返回JSON视觉圣经')
  })

  test('replaces an enabled palette by a plan', () => {
    const projectPalette = {
      prompt: '旧',
      imagePath: 'assets/a.png',
      enabled: true,
      sourceReferenceCount: 1,
      updatedAt: '',
    }
    expect(applyVisualStyleAnalysis({ ...profile, projectPalette }, parse(whole))).toMatchObject({
      presetId: 'custom',
      projectPalette: { prompt: '卡', imagePath: '', enabled: false },
      downstream: { materialWorkflow: 'live-action-production' },
    })
  })
})

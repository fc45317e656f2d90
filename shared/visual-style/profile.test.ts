/*
 * Checks the built-in presets, the loading of stored profiles, asset paths, custom profiles and
 * the prompts of a scene. Presets serve as the expected values: a damaged record is compared with
 * the preset that should fill its gaps. Scene cases run a profile through
 * resolveSceneVisualStyleProfile and the prompt builders to see which texts give way to the
 * scene's own design.
 */
import { describe, expect, it } from 'vitest'
import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile as builtIn } from './built-in-presets'
import { CHARACTER_ASSET_LIGHTING_PROMPT, CHARACTER_ASSET_SHEET_PROMPT } from './character-prompts'
import { createCustomVisualStyleProfile, inferVisualStyleRenderMode } from './custom-profile'
import { normalizeVisualStyleProfile } from './normalize-profile'
import { isPathWithinProjectAssetDirectory } from './references'
import { sceneSafeProfile } from './sanitizers'
import {
  buildSceneVisualStyleContext,
  buildVisualStyleNegativePrompt,
  resolveSceneVisualStyleProfile,
} from './style-prompts'

/**
 * One instance serves the whole file, so tests spread it and leave the object itself unchanged.
 */
const guofeng = builtIn('semi-real-guofeng')

describe('built-in presets', () => {
  it('keep the ids that projects have stored', () => {
    // Joining the ids also pins their order. A renamed id would make stored projects fall back to
    // another preset.
    expect(BUILT_IN_VISUAL_STYLE_PRESETS.map(({ id }) => id).join(' ')).toBe(
      'guoman-semi-real refined-soft natural-life commercial-polished male-xianxia-xuanhuan female-3d apocalypse-road-survival ' +
        'semi-real-guofeng male-xianxia-chibi-companion county-market-rise rural-female-entrepreneurship nichuan',
    )
    // 'custom' is no built-in id, so the lookup falls back to semi-real-guofeng.
    expect(builtIn('custom')).toEqual(guofeng)
  })

  it.each(BUILT_IN_VISUAL_STYLE_PRESETS)('$id passes the normalizer and the sanitizers as written', ({ create }) => {
    const profile = create()
    // Comparing JSON text checks the order of the keys as well as their values.
    expect(JSON.stringify(normalizeVisualStyleProfile(profile))).toBe(JSON.stringify(profile))
    expect(sceneSafeProfile(profile)).toEqual(profile)
    expect(profile.scene.camera).toMatch(/^16:9/)
    // Exactly one "。", at the end: a negative prompt is one list of terms.
    expect(profile.negativePrompt).toMatch(/^[^。]+。$/)
  })

  it.each([
    ['county-market-rise', 60],
    ['rural-female-entrepreneurship', 74],
  ])('%s bans %i different things', (id, count) => {
    const terms = builtIn(id).negativePrompt.split('、')
    // Equal list and set sizes prove that no term is repeated. The last term keeps its "。" and
    // would not be seen as a repeat of the same term without it.
    expect([terms.length, new Set(terms).size]).toEqual([count, count])
  })

  it('hold each phrase by which other code finds the sheet template exactly once', () => {
    const phrases = [
      '标准人物三视图资产图',
      '角色正面大头像',
      '头部和脸部完全不出现',
      '中央头像、左侧缺头身体',
      '双眼自然睁开',
      '左侧放置同一角色的全身微侧面身体参考',
      '纯白色无缝背景',
      '纯白背景',
      `\n\n${CHARACTER_ASSET_LIGHTING_PROMPT}纯白背景必须均匀`,
    ]
    // Splitting at a phrase gives two parts when it occurs once, one part when it is absent and
    // three when it occurs twice. 纯白背景 is also part of the last phrase, so its single occurrence
    // must be the one right after the lighting text.
    expect(phrases.filter((phrase) => CHARACTER_ASSET_SHEET_PROMPT.split(phrase).length !== 2)).toEqual([])
  })
})

describe('a stored profile', () => {
  it.each([null, [], 'stylized-3d', { ...guofeng, renderMode: '2d' }])(
    'is none without a render mode (%#)',
    (stored) => {
      expect(normalizeVisualStyleProfile(stored)).toBeNull()
    },
  )

  it('comes out whole from a messy record and stays so', () => {
    // An unknown preset id falls back to semi-real-guofeng, and the stored render mode and
    // constraint go with it. Usable extras such as the name and lighting stay.
    const profile = normalizeVisualStyleProfile({
      presetId: 'withdrawn',
      renderMode: 'live-action',
      name: ' 我的画风 ',
      styleConstraint: '真人',
      sharedPrompt: '  ',
      unknown: 1,
      scene: { lighting: ' 烛光 ', camera: {}, surfaceAging: 'heavy', artDirection: { presetId: 'wuxia' } },
      character: { adultHeadRatio: 9, assetSheetPrompt: '四视图' },
      characterCanvasStyle: { id: 'c1', prompt: ' 水墨 ', renderMode: '2d' },
      projectPalette: { prompt: '青绿', enabled: true, sourceReferenceCount: '2.5' },
      references: [
        null,
        { id: 'r0' },
        { id: ' r1 ', sourcePath: 'assets/a.png', role: 'x', enabled: 0, crop: { x: -3.6, y: 2.5, width: 'x' } },
      ],
      downstream: { materialWorkflow: 'live-action-production', colorManagement: 'srgb' },
    })
    // Numbers are rounded and kept from going below zero: '2.5' becomes 3, and in the crop -3.6
    // becomes 0. The palette is switched off for want of a picture, and the reference without a
    // path is dropped. Each downstream value is judged by itself, so the valid workflow stays
    // while 'srgb' is replaced.
    expect(profile).toStrictEqual({
      ...guofeng,
      name: '我的画风',
      scene: {
        ...guofeng.scene,
        lighting: '烛光',
        artDirection: { presetId: 'wuxia', richness: 'restrained', customPrompt: '' },
      },
      characterCanvasStyle: {
        id: 'c1',
        category: '3D风格',
        name: '画布图片风格',
        description: '',
        prompt: '水墨',
        preview: '',
        renderMode: 'stylized-3d',
      },
      projectPalette: { prompt: '青绿', imagePath: '', enabled: false, sourceReferenceCount: 3, updatedAt: '' },
      references: [
        {
          id: 'r1',
          sourcePath: 'assets/a.png',
          cleanPath: 'assets/a.png',
          role: 'shared',
          enabled: true,
          crop: { x: 0, y: 3, width: 0, height: 0 },
        },
      ],
      downstream: { materialWorkflow: 'live-action-production', colorManagement: 'filmic-agx-aces-compatible' },
    })
    // A second pass must change nothing, or a profile would drift each time it is loaded and
    // saved.
    expect(normalizeVisualStyleProfile(profile)).toStrictEqual(profile)
  })

  it('fills a custom profile from the default of its medium, and drops extras without a prompt', () => {
    const stored = {
      presetId: 'custom',
      renderMode: 'live-action',
      styleConstraint: ' 胶片 ',
      projectPalette: { imagePath: 'a' },
      characterCanvasStyle: { id: 'a' },
    }
    // A custom profile keeps its render mode, and that picks the preset which fills the gaps, here
    // county-market-rise. An image path does not save a palette that has no prompt.
    expect(normalizeVisualStyleProfile(stored)).toStrictEqual({
      ...builtIn('county-market-rise'),
      presetId: 'custom',
      styleConstraint: '胶片',
    })
  })

  // The range is 3 to 7. null and '' end at the lower limit just as 1 does, while 'tall' and a
  // missing value take the 4 of this preset.
  it.each([
    [9, 7],
    [1, 3],
    [null, 3],
    ['', 3],
    ['4.5', 4.5],
    ['tall', 4],
    [undefined, 4],
  ])('reads the child head ratio %j as %d', (childHeadRatio, expected) => {
    const stored = {
      presetId: 'male-xianxia-chibi-companion',
      renderMode: 'stylized-3d',
      character: { childHeadRatio },
    }
    expect(normalizeVisualStyleProfile(stored)?.character.childHeadRatio).toBe(expected)
  })
})

// Backslashes and a trailing slash on the directory are accepted. A path with ".." or an empty
// segment is refused, and so is the directory itself. r10 must not pass for r1 just because it
// begins with the same letters, and a matching prefix outside assets is not enough.
it.each([
  ['assets\\projects\\p\\r1\\a.png', 'assets/projects/p/r1/', true],
  ['assets/projects/p/r1/../r2/a.png', 'assets/projects/p/r1', false],
  ['assets/projects/p/r1//a.png', 'assets/projects/p/r1', false],
  ['assets/projects/p/r1/', 'assets/projects/p/r1', false],
  ['assets/projects/p/r1', 'assets/projects/p/r1', false],
  ['assets/projects/p/r10/a.png', 'assets/projects/p/r1', false],
  ['data/p/a.png', 'data/p', false],
])('%s lies within %s: %s', (path, directory, expected) => {
  expect(isPathWithinProjectAssetDirectory(path, directory)).toBe(expected)
})

describe('a custom profile', () => {
  // undefined marks a text that decides nothing. Rejecting one medium does not choose the other:
  // 避免真人照片感 alone stays undecided, while 不喜欢真人，要三维 names what is wanted.
  it.each([
    ['不要3D动画，要真人实拍', 'live-action'],
    ['Live-Action', 'live-action'],
    ['3dcg', 'stylized-3d'],
    ['非 真人，3D', 'stylized-3d'],
    ['不要3D动画而要真人实拍', 'live-action'],
    ['真人实拍，不要影楼摄影，参考动画的配色', 'live-action'],
    ['三维动画，人物别像真人', 'stylized-3d'],
    ['写实摄影，比动画更真实', 'live-action'],
    ['不喜欢真人，要三维', 'stylized-3d'],
    ['国漫风，避免真人照片感', undefined],
    ['写实电影感，别做成动画', undefined],
    ['像电视剧', undefined],
    ['真人与3D结合', undefined],
    ['不要真人，但要真人感', undefined],
    ['', undefined],
  ])('reads "%s" as %s', (constraint, mode) => {
    // Running both fallbacks shows that a decided result comes from the text, and that an
    // undecided one returns whichever fallback was given.
    for (const fallback of ['live-action', 'stylized-3d'] as const) {
      expect(inferVisualStyleRenderMode(constraint, fallback)).toBe(mode ?? fallback)
    }
  })

  it('takes its medium from the constraint and is marked once', () => {
    // The base is a 3D preset, so the live-action result can come only from the constraint. The
    // downstream settings have to follow the new medium.
    const custom = createCustomVisualStyleProfile(guofeng, ' 真人实拍 ')
    expect(custom).toMatchObject({
      presetId: 'custom',
      renderMode: 'live-action',
      styleConstraint: '真人实拍',
      downstream: builtIn('nichuan').downstream,
    })
    // Customizing a custom profile again must not add a second suffix to its name.
    expect(createCustomVisualStyleProfile(custom).name).toBe(`${guofeng.name}（自定义）`)
    expect(createCustomVisualStyleProfile().name).toBe('自定义视觉风格（待分析）')
  })
})

describe('a profile in a scene with a design of its own', () => {
  it.each([
    ['nichuan', { presetId: 'royal' }],
    ['male-xianxia-xuanhuan', undefined],
    ['male-xianxia-xuanhuan', { presetId: 'auto' }],
    ['male-xianxia-xuanhuan', { presetId: 'custom' }],
  ])('%s stays as it is under %j', (id, direction) => {
    const profile = builtIn(id)
    // The very same object comes back when there is nothing to resolve: the preset does not
    // conflict with the design, or the direction names no particular one.
    expect(resolveSceneVisualStyleProfile(profile, direction)).toBe(profile)
  })

  it.each(['male-xianxia-xuanhuan', 'male-xianxia-chibi-companion'])(
    '%s gives up its default texts, not the edited ones',
    (id) => {
      const profile = builtIn(id)
      // Stands for a text the author has edited. builtIn gives a fresh profile, so writing to it
      // is allowed here.
      profile.scene.lighting = '烛光'
      const { scene, sharedPrompt } = resolveSceneVisualStyleProfile(profile, { presetId: 'facts' })
      // The edited lighting survives and the palette stays as well. The shared prompt and the
      // scene prompt are what lose the genre.
      expect(scene).toMatchObject({
        lighting: '烛光',
        palette: profile.scene.palette,
        artDirection: { presetId: 'facts' },
      })
      expect(sharedPrompt + scene.prompt).not.toContain('仙侠')
      // Guards against presets that share objects: an edit to one profile must not show up in the
      // next one built.
      expect(builtIn(id).scene.lighting).not.toBe('烛光')

      const negative = (scope: 'scene' | 'prop') =>
        buildVisualStyleNegativePrompt(profile, scope, { presetId: 'cyberpunk' })
      // A cyberpunk scene must not ban its own subject, so these terms leave the scene's negative
      // prompt. A prop keeps them, as the next checks show.
      expect(negative('scene')).not.toMatch(/赛博朋克|现代科技/)
      // Parts are joined by "；" and each keeps its own ending, which is why "。；" is expected.
      expect(negative('scene')).toContain('播放按钮、杂乱无层次的纹样堆砌、装饰遮挡通路。；真人实拍、纯照片质感')
      expect(negative('prop')).toMatch(/赛博朋克.*。；电商商品广告[^；]*$/)
    },
  )

  it('describes itself without the camera and without empty lines', () => {
    const scene = { ...guofeng.scene, prompt: ' 竹林 ', lighting: ' ', palette: '青', atmosphere: '雾' }
    // The blank lighting leaves no line, the scene prompt is trimmed, and the camera text is left
    // out.
    expect(buildSceneVisualStyleContext({ ...guofeng, name: '甲', scene })).toBe(
      '项目视觉风格：甲\n场景美术参考：竹林\n整体配色参考：青\n空气感参考：雾',
    )
  })
})

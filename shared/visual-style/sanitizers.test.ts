import { describe, expect, it } from 'vitest'
import { createBuiltInVisualStyleProfile } from './built-in-presets'
import { buildCharacterCostumeDesignGuard, buildCharacterProjectEraContext } from './era-guards'
import { buildSceneEraMaterialGuard, sceneTimeInWorldview } from './material-guards'
import {
  explicitStyleWishes,
  sanitizeCharacterAppearancePromptText,
  sanitizeCharacterSkinPrompt,
  sanitizeCustomVisualStylePositiveText,
  sanitizeSceneVisualDescriptionText,
  sceneSafeProfile,
} from './sanitizers'
import { SCENE_ART_PRESETS } from './scene-art-presets'
import { VISUAL_STYLE_PATTERN } from './style-terms'

describe('rewrites', () => {
  it.each([
    ['粗布麻衣，黄泥灰瓦', false, '天然纤维织物，传统土质材料传统瓦面'],
    ['黄泥冈上的黄泥墙', false, '黄泥冈上的传统土质材料墙'],
    [
      '新旧布艺沙发，依旧布置着，旧布娃娃，亚麻布窗帘，诸葛布阵图，青灰瓦',
      false,
      '新旧布艺沙发，依旧布置着，旧布娃娃，亚麻布窗帘，诸葛布阵图，青灰瓦',
    ],
    ['旧城里的旧皮革，破旧衣衫', false, '旧城里的维护良好的皮革，维护良好的衣衫'],
    [
      '洗得略发白，年代感很重，袖口磨损，灰绿色',
      false,
      '色泽清晰、维护良好，时代准确且款式不过时，袖口维护完好，清晰青绿色',
    ],
    ['依旧衣着整齐', false, '依旧衣着整齐'],
    ['碎花布衫，黑布鞋', false, '碎花布衫，黑布鞋'],
    [
      '碎花布衫，黑布鞋，蓝布裤，布褂子',
      true,
      '配色清晰的现代面料衫，简洁现代日常鞋履，合体直筒裤，剪裁合体的现代上装',
    ],
    ['现实一界使用棉麻、针织、帆布、旧皮革等哑光材质', true, '现实一界使用平整现代面料与清晰搭配层次'],
  ])('an appearance: %s (modern rural: %s)', (text, modernRural, expected) => {
    expect(sanitizeCharacterAppearancePromptText(text, modernRural)).toBe(expected)
  })

  it.each([
    [{}, '自然克制且有完整设计，整洁完整的材质层次，表面洁净、维护良好，清晰青绿色'],
    [{ character: true }, '自然且有基本设计，整洁完整的材质层次，维护完好，清晰青绿色'],
    [{ character: true, allowDistress: true }, '自然克制且有完整设计，轻微风化痕迹，补丁，清晰青绿色'],
    [{ allowEarthPalette: true }, '自然克制且有完整设计，整洁完整的材质层次，表面洁净、维护良好，灰绿'],
  ])('a style text with %j', (options, expected) => {
    expect(sanitizeCustomVisualStylePositiveText('朴素，轻微风化痕迹，补丁，灰绿', options)).toBe(expected)
  })

  it.each([
    ['真实皮肤纹理，细腻毛孔', '动画电影式概括皮肤质感，无可见摄影级毛孔的概括化细腻皮肤表面'],
    ['哑光，无摄影级毛孔', '哑光，无摄影级毛孔'],
  ])('a skin text, for 3D only and once only: %s', (text, expected) => {
    expect(sanitizeCharacterSkinPrompt(text, 'stylized-3d')).toBe(expected)
    expect(sanitizeCharacterSkinPrompt(expected, 'stylized-3d')).toBe(expected)
    expect(sanitizeCharacterSkinPrompt(text, 'live-action')).toBe(text)
  })

  it.each([
    ['禁止写实风格', '禁止写实风格'],
    ['半写实材质逻辑，半写实的仿真实验室，超写实', '半写实材质逻辑，半写实的仿真实验室，材质与空间规律可信'],
    ['墙上贴着写实风格的海报', '墙上贴着写实风格的海报'],
    ['不要卡通，写实风格', '不要卡通，材质与空间规律可信风格'],
    [`避免${'墙'.repeat(17)}真实`, `避免${'墙'.repeat(17)}空间逻辑可信`],
    ['真实之眼神殿，壁画记着真实的历史，真实的材质', '真实之眼神殿，壁画记着真实的历史，空间逻辑可信的材质'],
    ['朴素真实，真实尺度，空间与物理规律可信', '功能克制且空间逻辑可信，正文规定的可信尺度，空间逻辑可信'],
  ])('a scene description: %s', (text, expected) => {
    expect(sanitizeSceneVisualDescriptionText(text)).toBe(expected)
  })

  it('leave the art presets as their author wrote them', () => {
    for (const { detail } of SCENE_ART_PRESETS) {
      expect(sanitizeSceneVisualDescriptionText(sanitizeCustomVisualStylePositiveText(detail))).toBe(detail)
    }
  })

  it('find style terms whole and in any case', () => {
    expect('半写实3d动画电影院，4k'.replace(VISUAL_STYLE_PATTERN, '')).toBe('电影院，')
    expect('写实摄影风格的玉虚真人洞府，隔壁是摄影棚'.replace(VISUAL_STYLE_PATTERN, '')).toBe(
      '玉虚真人洞府，隔壁是摄影棚',
    )
  })
})

describe("the user's constraint", () => {
  it.each([
    ['废土风格，做旧', true, false],
    ['不要做旧', false, false],
    ['做旧质感，不要脏污', true, false],
    ['器物要有做旧感，不要塑料感', true, false],
    ['器物做旧但不要脏污', true, false],
    ['做旧质感；不要灰绿', true, false],
    ['主色调为灰绿', false, true],
  ])('%s allows distress: %s, earth tones: %s', (styleConstraint, allowDistress, allowEarthPalette) => {
    expect(explicitStyleWishes(styleConstraint)).toEqual({ allowDistress, allowEarthPalette })

    const texts = { styleConstraint, sharedPrompt: '灰绿斑驳', propPrompt: '斑驳' }
    expect(sceneSafeProfile({ ...createBuiltInVisualStyleProfile('female-3d'), ...texts })).toMatchObject({
      sharedPrompt: allowDistress ? '灰绿斑驳' : '灰绿整洁完整的材质层次',
      propPrompt: '斑驳',
    })
    expect(sceneSafeProfile({ ...createBuiltInVisualStyleProfile('nichuan'), ...texts })).toMatchObject(texts)
  })
})

describe('guards', () => {
  it("dates a place by the worldview only where nothing nearer does, and takes nobody's poverty from there", () => {
    const worldview = '大梁朝：没有任何现代器物。科举：寒门子弟也可应试。'
    expect(buildSceneEraMaterialGuard('花厅，两排圈椅', worldview)).toContain('不出现电灯')
    expect(buildSceneEraMaterialGuard('花厅，两排圈椅', worldview)).not.toContain('农家或贫寒')
    expect(buildSceneEraMaterialGuard('2023年的写字楼', worldview)).not.toContain('不出现电灯')
    // What is right for both times is asked for.
    expect(buildSceneEraMaterialGuard('裁缝铺', '1936年的上海。手艺出自清朝宫廷。')).toContain('不出现此后才普及')
    const told = ['裁缝铺', '民国的裁缝铺'].map((place) =>
      sceneTimeInWorldview(place, '1936年的上海。手艺出自清朝宫廷。'),
    )
    expect(told).toEqual(['1936年', ''])
    expect(sceneTimeInWorldview('灶房', '婆婆藏起秀兰的粮票。')).toBe('有粮票的年代')
  })

  it('list at most 40 worldview entries that say something', () => {
    const worldviewEntries = [null, { title: ' ' }, { content: '史'.repeat(400) }, ...Array(50).fill({ title: '大周' })]
    const lines = buildCharacterProjectEraContext({ worldviewEntries }).split('\n')
    expect(lines).toHaveLength(41)
    expect(lines.slice(1, 3)).toEqual([`- 未命名设定：${'史'.repeat(360)}`, '- 大周：暂无说明'])
    expect(buildCharacterProjectEraContext({ worldviewEntries: [{}] })).toBe('')
  })

  it.each([
    ['古代 种田', '农家女', 'preserve', ['服装设计硬约束（最高优先级）', '前现代服装约束']],
    ['古代', '穿卫衣', 'preserve', ['服装设计硬约束（最高优先级）']],
    ['现代 养殖', '女主', 'design', ['角色服装补全规则', '现代乡村服装约束']],
    ['现代 养殖', '宗门弟子', 'design', ['角色服装补全规则']],
    ['都市', '医院里的师兄', 'design', ['角色服装补全规则']],
    ['都市修仙', '外卖员', 'design', ['角色服装补全规则']],
    ['现言 女主是古装剧演员', '经纪人', 'design', ['角色服装补全规则']],
    ['现言 娱乐圈', '演员，正在拍仙侠剧', 'design', ['角色服装补全规则']],
    ['悬疑 古玩城讲江湖规矩', '古玩店老板', 'design', ['角色服装补全规则']],
    ['仙侠 避免现代词汇', '掌门', 'design', ['角色服装补全规则', '前现代服装约束']],
    ['1983年 现代 种田', '村民', 'design', ['角色服装补全规则']],
    ['穿越 种田\n- 大梁朝：荒年\n- 女主来历：现代农学博士', '农家女', 'design', ['角色服装补全规则', '前现代服装约束']],
    ['古言 现代医生穿越到侯府', '侯府嫡女', 'design', ['角色服装补全规则', '前现代服装约束']],
    ['古言 现代医生穿越到侯府', '老夫人', 'design', ['角色服装补全规则', '前现代服装约束']],
  ] as const)('dress a character of "%s" described as "%s"', (project, character, mode, headings) => {
    const lines = buildCharacterCostumeDesignGuard(project, character, mode).split('\n')
    expect(lines.map((line) => line.split('：')[0])).toEqual(headings)
  })
})

import { describe, expect, it } from 'vitest'
import { affirmativeDesignFacts } from './affirmative-facts'
import { recommendSceneArtDirection } from './infer-scene-art'
import { describeSceneArtDirection, normalizeSceneArtDirection } from './scene-art-direction'
import { buildSceneArtDirectionPrompt, buildSceneFacilityPrompt } from './scene-art-prompts'
import { resolveSceneDesign, type SceneDesignInput } from './scene-design'
import { storyTime } from './story-time'

describe('a stored art direction', () => {
  it.each([
    [[], undefined, '按场景自动匹配'],
    [{ presetId: 'constructor' }, undefined, '按场景自动匹配'],
    [
      { presetId: 'auto', richness: 'huge', facilityUse: 'pool', extra: 1 },
      { presetId: 'auto', richness: 'refined', customPrompt: '' },
      '按场景自动匹配',
    ],
    [
      { presetId: 'royal', richnessOverride: 'refined', facilityComplexity: 'minimal', facilityUse: 'court' },
      {
        presetId: 'royal',
        richness: 'opulent',
        customPrompt: '',
        richnessOverride: 'refined',
        facilityComplexity: 'minimal',
        facilityUse: 'court',
      },
      '宫廷殿宇 · 富丽',
    ],
    [
      { presetId: 'custom', customPrompt: ` ${'木'.repeat(999)} 石` },
      { presetId: 'custom', richness: 'refined', customPrompt: '木'.repeat(999) },
      '自定义 · 精致',
    ],
  ])('comes out in one shape and stays so (%#)', (stored, expected, label) => {
    expect(normalizeSceneArtDirection(stored)).toStrictEqual(expected)
    expect(normalizeSceneArtDirection(expected)).toStrictEqual(expected)
    expect(describeSceneArtDirection(stored)).toBe(label)
  })
})

describe('detectors', () => {
  it.each([
    ['古代厨房没有现代电器、霓虹灯，灶台靠墙', '古代厨房，灶台靠墙'],
    ['不是皇宫而是农舍', '而是农舍'],
    ['非现代建筑 书房', '书房'],
    ['赛博元素禁止出现。木屋', '木屋'],
    ['禁止：赛博、 末世', ''],
    ['not cyberpunk, 街道', '街道'],
    ['非常豪华的无极殿，不远处是未来城市', '非常豪华的无极殿，不远处是未来城市'],
    [undefined, ''],
  ])('keeps of %s only what it affirms', (text, expected) => {
    expect(affirmativeDesignFacts(text)).toBe(expected)
  })

  it.each([
    ['宗门当代圣女的住处', 'premodern'],
    ['侯府里藏着一部手机', 'premodern'],
    ['王府井的写字楼', 'modern'],
    ['总裁收藏的古代字画', 'modern'],
    ['1983年的家属院', 'retro'],
    ['都市年代文 1983年', 'retro'],
    ['1942年的冀中平原', 'republic'],
    ['大梁朝', 'premodern'],
    ['都市修仙', undefined],
    ['1985年出生的李明朝她走去', undefined],
    ['九零后女孩未来的婆家', undefined],
    ['穿越', undefined],
    ['穿越 明朝\n女主来历 2023年的外科医生', 'premodern'],
    ['现代外科医生穿越而来。明朝嘉靖年间', 'premodern'],
    ['女主从2023年重生回1983年', 'retro'],
    ['古代大将军穿越到2023年', 'modern'],
    ['大门朝南，大床朝窗，早年间是粮站', undefined],
    ['大明和宋朝阳，都是山东汉子', undefined],
    ['大明嘉靖三十年', 'premodern'],
    ['帝国历1983年', undefined],
    ['上世纪八十年代的老居民楼，旁边是1958年的厂房', undefined],
    ['八零年代的家属院', 'retro'],
  ])('reads the time of %j as %s', (text, time) => {
    expect(storyTime(text)).toBe(time)
  })
})

describe('the design of a scene', () => {
  it.each([
    ['顾氏集团会议室', '现代都市 豪门', 'urban'],
    ['顾家别墅客厅', '现代都市 豪门', 'luxury'],
    ['街道', '现代都市 豪门', 'facts'],
    ['医院走廊', '都市修仙', 'urban'],
    ['太医院', '古代', 'royal'],
    ['皇宫酒店大堂', '都市', 'urban'],
    ['洱海边的客栈', '现代都市', 'facts'],
    ['高速服务区', '现代都市', 'facts'],
    ['村口稻田', '现代言情', 'facts'],
    ['高速服务区', '末世 囤货', 'apocalypse-road'],
    ['超市', '末世 囤货', 'apocalypse'],
    ['医院走廊', '末世 囤货', 'apocalypse'],
    ['派出所', '现代都市 丧尸', 'apocalypse'],
    ['末世前的超市', '重生 末世 囤货', 'urban'],
    ['纺织厂车间', '重生八零', 'industrial'],
    ['厂长办公室', '重生八零', 'retro'],
    ['2024年的写字楼', '重生八零', 'urban'],
    ['沈公馆', '民国 虐恋', 'republic'],
    ['公寓', '赛博朋克', 'cyberpunk'],
    ['舰桥', '星际 科幻', 'future'],
    ['医院', '都市 科幻 2387年', 'facts'],
    ['皇宫大殿', '科幻\n世界观 星际帝国的首都星', 'facts'],
    ['皇宫大殿', '奇幻\n世界观 罗兰帝国与北境蛮族', 'facts'],
    ['侯府正厅', '科幻\n世界观 永安侯府的嫡女', 'gentry'],
    ['沈家正厅', '科幻', 'facts'],
    ['家中客厅', '都市 高武', 'everyday'],
    ['祠堂', '民俗悬疑', 'folk'],
    ['祠堂', '古言 宅斗', 'facts'],
    ['王宫大殿', '西方奇幻', 'facts'],
    ['神殿', '奇幻 圣辉王国', 'facts'],
    ['村小教室', '1942年的冀中平原', 'facts'],
    ['金銮殿', '古代 权谋', 'royal'],
    ['县衙公堂', '古代 探案', 'ancient'],
    ['农家小院', '古代 种田', 'everyday'],
    ['悦来客栈', '武侠', 'wuxia'],
    ['后山', '修真', 'celestial'],
    ['山脚的村庄', '修真', 'facts'],
    ['灵霄宝殿偏殿', '仙侠\n三界 天庭、地府与西方佛国并立', 'royal'],
    ['顾家别墅', '都市\n顾家 生意做到海外', 'luxury'],
    ['侯府正厅', '现代总裁穿越古代', 'gentry'],
    ['写字楼', '古代 宫斗', 'urban'],
    ['兵器工厂', '古代 基建', 'facts'],
    ['县衙', '穿越 明朝\n女主来历 2023年的外科医生', 'ancient'],
    ['某处', '', 'facts'],
  ])('draws %s in a story of "%s" as %s', (sceneIdentity, projectFacts, presetId) => {
    expect(resolveSceneDesign({ sceneIdentity, projectFacts }).direction?.presetId).toBe(presetId)
  })

  it.each([
    ['顾家客厅', '顾家别墅一楼的客厅，水晶吊灯', '现代言情', 'luxury'],
    ['大小姐卧室', '侯府嫡女的闺房，雕花拔步床', '古言 大梁朝', 'gentry'],
    ['林家客厅', '六十平的老房子，窗外是写字楼', '都市', 'everyday'],
    ['厨房', '顾家别墅的开放式厨房', '', 'facts'],
    ['茶摊', '皇宫脚下的茶摊，竹凳', '古言 大梁朝', 'facts'],
    ['林家客厅', '别墅对面的老居民楼，一间小客厅', '都市', 'facts'],
    ['新房客厅', '海景大平层', '豪门', 'facts'],
    ['顾家客厅', '顾家公馆的客厅', '豪门\n海城 2024年\n顾家 民国时开纱厂起家', 'luxury'],
    ['顾家客厅', '顾家公馆的客厅', '言情\n时代 1936年的上海，租界里有电灯\n战事 日本人的军舰停在江上', 'republic'],
    ['洋行大堂', '法租界一家英国洋行的大堂，铜吊扇', '谍战 1936年', 'republic'],
  ])('draws %s (%s) in a story of "%s" as %s', (sceneIdentity, sceneFacts, projectFacts, presetId) => {
    expect(resolveSceneDesign({ sceneIdentity, sceneFacts, projectFacts }).direction?.presetId).toBe(presetId)
  })

  it('recommends a preset even from nothing, and never from a denied word', () => {
    expect(recommendSceneArtDirection()).toEqual({ presetId: 'everyday', richness: 'restrained', customPrompt: '' })
    expect(recommendSceneArtDirection('街道，不要赛博风格', '都市').presetId).toBe('urban')
  })

  const auto = { presetId: 'auto' }
  it.each<[string, SceneDesignInput, object]>([
    [
      'no facts',
      {},
      {
        direction: { presetId: 'facts', facilityComplexity: 'existing-only' },
        source: '默认自动 · 按场景自动匹配',
        reason: '没有与这个场所的时代和地域都相合的设计，按已有资料绘制。',
      },
    ],
    [
      'facts only',
      { projectDirection: { presetId: 'facts', facilityComplexity: 'complex' }, sceneIdentity: '皇宫朝殿' },
      { direction: { presetId: 'facts', facilityComplexity: 'existing-only' }, source: '项目设置 · 仅按已有资料' },
    ],
    [
      "a family's auto beside a project preset",
      {
        projectDirection: { presetId: 'wuxia' },
        familyDirection: { ...auto, customPrompt: '多用竹' },
        sceneIdentity: '皇宫朝殿',
      },
      {
        direction: {
          presetId: 'royal',
          richness: 'opulent',
          customPrompt: '多用竹',
          facilityComplexity: 'complex',
          facilityUse: 'court',
        },
        source: '本族组设置 · 按场景自动匹配',
        reason: '依据当前场所与正文用途，按已确认的高等级场所细化设计；设施丰富。',
      },
    ],
    [
      "an ordinary family's kitchen",
      { projectDirection: auto, sceneIdentity: '厨房', livingStandard: '普通家庭', sceneFacts: '豪华吊灯' },
      {
        direction: {
          presetId: 'everyday',
          richness: 'restrained',
          facilityComplexity: 'minimal',
          facilityUse: 'kitchen',
        },
        reason: '依据当前场所与正文用途，按普通或低预算阶层控制配置；设施基础。',
      },
    ],
    [
      'what the author adds where no design is sure',
      { projectDirection: { ...auto, customPrompt: '多用竹' }, sceneIdentity: '王宫会议室' },
      { direction: { presetId: 'custom', customPrompt: '多用竹' } },
    ],
    [
      'a ban on additions',
      {
        projectDirection: { presetId: 'retro', richness: 'opulent', facilityComplexity: 'complex' },
        sceneIdentity: '卧室',
        sceneFacts: '禁止增设家具',
      },
      {
        direction: { presetId: 'retro', richness: 'opulent', facilityComplexity: 'existing-only' },
        source: '项目设置 · 手动选择优先',
      },
    ],
    [
      'a fixed richness',
      { projectDirection: { ...auto, richnessOverride: 'opulent' }, sceneIdentity: '出租屋', livingStandard: '未知' },
      { direction: { richness: 'opulent', facilityComplexity: 'minimal' } },
    ],
  ])('follows %s', (_case, input, expected) => {
    expect(resolveSceneDesign(input)).toMatchObject(expected)
  })
})

describe('prompt blocks', () => {
  const shelter = {
    presetId: 'apocalypse',
    customPrompt: '铁门朝北',
    facilityComplexity: 'complex',
    facilityUse: 'shelter',
  }

  it.each([undefined, { presetId: 'auto', customPrompt: '竹' }, { presetId: 'facts' }, { presetId: 'custom' }])(
    'are empty for %j',
    (direction) => {
      expect(buildSceneArtDirectionPrompt(direction)).toBe('')
    },
  )

  it('complete facilities only while the description is written', () => {
    expect(buildSceneFacilityPrompt(shelter, 'description').split('\n')).toHaveLength(4)
    expect(buildSceneArtDirectionPrompt(shelter, 'description')).toMatch(
      /^【用户已选场景美术】\n【末日氛围要求】.*补充设计要求：铁门朝北.*最多5类/s,
    )
    expect(buildSceneArtDirectionPrompt({ ...shelter, isMatched: true })).toMatch(/^【按场所匹配的场景美术】/)
    expect(buildSceneArtDirectionPrompt(shelter)).toContain('不得再次补全')
    expect(buildSceneArtDirectionPrompt(shelter, 'compact-image')).toMatch(
      /\n装饰丰富度：克制。\n铁门朝北\n正文的时代.*\n设施配置：丰富。.*不得再次补全/,
    )
  })

  it('state a custom design once', () => {
    expect(
      buildSceneArtDirectionPrompt({ presetId: 'custom', customPrompt: '海底龙宫' }).match(/.*海底龙宫.*/g),
    ).toEqual(['美术方向：自定义。海底龙宫'])
  })
})

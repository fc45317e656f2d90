import { BEFORE_APOCALYPSE_RULE } from './story-time'
import type { SceneArtPresetId } from './types'
import { anyOf } from './word-patterns'

/**
 * The first pattern that a place matches names its preset. Places of one genre come first, then modern ones (the
 * 皇宫酒店 is a hotel), then old ones, and humble ones last.
 *
 * Places that every genre has (厨房, 祠堂, 超市, 街道) are missing on purpose: the model knows them from the text.
 */
export const SCENE_ART_MATCH_RULES: readonly (readonly [pattern: RegExp, presetId: SceneArtPresetId])[] = [
  [BEFORE_APOCALYPSE_RULE, 'urban'],
  [anyOf('末世|末日|废土|丧尸|避难所|幸存者|生存基地|辐射区'), 'apocalypse'],
  [anyOf('赛博|cyberpunk|义体|黑客据点|霓虹贫民窟'), 'cyberpunk'],
  [anyOf('星舰|舰桥|宇宙飞船|太空(?:站|舱|城|基地|港)|空间站|机甲|休眠舱|基因舱|重力室|跃迁'), 'future'],
  [anyOf('义庄|纸扎|扎纸|棺材铺|寿衣店|乱葬岗|凶宅|阴宅|鬼宅|鬼市|冥婚|傩戏|傩堂'), 'folk'],
  [anyOf('租界|洋行|巡捕房|督军府|帅府|石库门|十里洋场'), 'republic'],
  [anyOf('供销社|生产队|大队部|知青点|人民公社|国营饭店|筒子楼|粮站|录像厅'), 'retro'],
  [anyOf('工厂|车间|厂房|厂区|机库|流水线|锅炉房|配电室|发电站|钢厂|化工厂|汽修厂|物流仓|集装箱'), 'industrial'],
  [anyOf('豪宅|豪门|别墅|庄园|公馆|总统套房|私人会所|游艇|宴会厅|顶层复式'), 'luxury'],
  [
    anyOf(
      '写字楼|办公室|会议室|公司|集团|公寓|酒店|咖啡[馆厅店]|西餐厅|酒吧|健身房|售楼处',
      '直播间|演播厅|摄影棚|发布会|律所|民政局|高铁站|航站楼|(?<!太)医院|病房|手术室|教室|警局|派出所',
    ),
    'urban',
  ],
  [
    anyOf(
      '宗门|仙门|仙宫|仙府|仙山|仙界|天宫|天庭|洞府|洞天|秘境|魔宫|魔域|魔界|妖界',
      '灵脉|灵田|灵泉|炼丹房|炼器|传送阵|登仙|诛仙台|[内外]门弟子',
    ),
    'celestial',
  ],
  [
    anyOf('皇宫|王宫|皇城|宫殿|朝殿|朝堂|金銮|御书房|御花园|御膳房|太医院|东宫|后宫|冷宫|行宫|寝宫|寝殿|偏殿|太庙'),
    'royal',
  ],
  [
    anyOf(
      '侯府|王府(?!井)|公府|伯府|相府|将军府|尚书府|太傅府|公主府|郡主府|府邸|官宅|世家|内宅|后宅|闺房|闺阁|绣楼|垂花门',
    ),
    'gentry',
  ],
  [anyOf('武林|客栈|镖局|山寨|聚义厅|武馆|擂台|剑庄|山庄|总舵|分舵|丐帮'), 'wuxia'],
  [
    anyOf(
      '县衙|府衙|衙门|公堂|大理寺|天牢|贡院|书院|私塾|驿站|城楼|城门|古城|古镇|坊市',
      '青楼|酒肆|茶肆|当铺|钱庄|布庄|寺庙|古寺|道观|军帐',
    ),
    'ancient',
  ],
  [anyOf('农家|农舍|茅屋|草屋|土屋|柴房|灶房|民居|出租屋|城中村|老小区|菜市场|早餐[店铺摊]|大排档'), 'everyday'],
]

// Whether two names mean one place. 正厅 is in every house, and 听雨轩 in one.

const NATURE =
  '风花雪月云雨霞露霜烟虹星竹梅兰菊松柏桐梧柳桃李杏荷莲棠枫桂芳香翠碧青清寒暖静幽雅怡爽晖鹤凤凰鸾燕莺蝶琴瑶玉锦绣紫红芷芜萱蓉潇湘溪泉江波涛澜仙心秋春晴安宁福寿禧瑞祥康荣华熙和乐仪仁'
const DEEDS = '听望揽醉落沁栖邀枕漱拂倚弄映凝聚飞流含忘归停临摘采拾迎养蘅芙海水长慈坤碎明永延景'
const BUILDINGS = '轩|苑|斋|坞|榭|阁|楼|馆|院|园|堂|宫|殿|亭|居|台|小筑|别院'
/** The poetic names that gardens and great houses give their buildings: 听雨轩, 松鹤堂. Any garden has a 湖心亭. */
const OWN_NAME = new RegExp(`(?![湖江水]心|.花园)[${NATURE}${DEEDS}][${NATURE}](?:${BUILDINGS})`)

/** 正厅 of 林家老宅 is 林家老宅正厅. 听雨轩 is that alone, whatever its house is called. Takes simplified names. */
export function wholePlaceName(name: string, house = ''): string {
  const whole = name.startsWith(house) ? name : house + name
  return whole.slice(Math.max(whole.search(OWN_NAME), 0))
}

export const hasOwnName = (wholeName: string): boolean => wholeName.search(OWN_NAME) === 0

import type { SceneFacilityUse } from './types'

const FACILITY_USE_WORDS: readonly (readonly [SceneFacilityUse, RegExp])[] = [
  ['kitchen', /厨房|灶房|伙房|后厨/],
  ['bedroom', /寝室|寝殿|卧室|睡房|宿舍|出租屋/],
  ['court', /朝殿|朝堂|朝会|大殿|金銮|议政|正式接见/],
  ['reception', /会客|客厅|接待|餐厅|宴厅|正厅/],
  ['office', /办公室|书房|办公/],
  ['industrial', /工厂|车间|厂房|机库|工作间/],
  ['shelter', /避难所|庇护所|营地|生存基地/],
  ['passage', /走廊|通道|门口|入口|过道|栈道|山道/],
  ['outdoor', /庭院|院子|广场|山谷|荒野|森林|河岸|山顶/],
]

/** What a room or a ground is there for. */
export function facilityUseOf(text: string): SceneFacilityUse | undefined {
  return FACILITY_USE_WORDS.find(([, words]) => words.test(text))?.[0]
}

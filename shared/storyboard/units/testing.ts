/*
 * Builds shot-list text for tests: one timeline row, or a unit with its five bracket blocks around
 * the given rows. The default row ends at 12 seconds, the same as the unit's target.
 */
import { SHOTLIST_FIXED_TAIL } from './shotlist-contract'

export const shotlistRow = (number: number, times: string, duration: string, side = '左侧') =>
  `${number}|${times}|${duration}|建立|全景|固定机位，轴侧：${side}|林晚推门|门铃`

/** A shot-list unit without a fault, unless its rows bring one. */
export function shotlistUnit(id: string, { holder = '林晚', rows = [shotlistRow(1, '0-12s', '12秒')] } = {}): string {
  return `## ${id}：重逢
目标时长：12秒
【场景/角色/调度铁律·位置锁定】
人物：林晚、周屿；道具：怀表
林晚在画面左侧前景，面向周屿，相距两步
周屿在画面右侧
怀表由${holder}持有
180°轴线：门到柜台；允许摄影机侧：左侧，人物朝右
片段首状态：门关着。片段尾状态：两人对视
- 首格：门
- 尾格：怀表
【A区块·正面提示词】
雨夜的旧书店
【B区块·负面提示词】
字幕
【固定尾句】
${SHOTLIST_FIXED_TAIL}
【E区块·分镜时间轴】
${rows.join('\n')}
`
}

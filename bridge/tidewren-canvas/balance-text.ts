/*
 * Turns balance states into the card's wording. Each state is compared with the snapshot before
 * it, and a difference in the amounts becomes a notice that stands in for the plain status. The
 * notice lasts over unchanged states until the mode changes or the snapshot is missing.
 */
import type { CanvasBalanceState } from '@shared/canvas/balance'
import type { CloudBalanceSnapshot } from '@shared/cloud/types'

const MODES = { ENFORCE: '', SHADOW: '仅统计', OFF: '未启用扣费', UNKNOWN: '模式待同步' }
const SETTLED = {
  ENFORCE: '余额已同步',
  SHADOW: '当前仅统计用量，不扣余额',
  OFF: '当前未启用云端扣费',
  UNKNOWN: '余额已同步',
}

/**
 * Two to six decimals: 12.5 becomes ¥12.50 and 0.1234567 becomes ¥0.123457.
 */
const money = (amount: number) =>
  `¥${amount.toLocaleString('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits: 6 })}`

type Amount = 'balance' | 'frozenAmount' | 'totalSpent'

function changeBetween(before: CloudBalanceSnapshot, after: CloudBalanceSnapshot): string {
  // Rounding removes floating-point residue: 0.3 - 0.1 gives 0.19999999999999998 and becomes 0.2.
  // Equal amounts give 0, which the filter below drops.
  const grown = (amount: Amount) => Number((after[amount] - before[amount]).toFixed(6))
  const signed = (difference: number) => (difference > 0 ? '+' : '−') + money(Math.abs(difference))
  const [available, frozen, spent] = [grown('balance'), grown('frozenAmount'), grown('totalSpent')]
  // With the balance going from 10 to 8 and the frozen amount from 0 to 2, this yields `可用 −¥2.00
  // · 待结算预扣 +¥2.00`. With no difference it yields an empty string, which sets no notice.
  return [
    available && `可用 ${signed(available)}`,
    frozen && `待结算预扣 ${signed(frozen)}`,
    spent > 0 && `已结算 ${money(spent)}`,
  ]
    .filter(Boolean)
    .join(' · ')
}

interface BalanceTexts {
  amount: string
  frozen: string
  mode: string
  status: string
  refreshHint: string
}

/** Answers what the card says of each state. It remembers the last one, to tell what has changed. */
export function createBalanceTexts(): (state: CanvasBalanceState) => BalanceTexts {
  let shown: CloudBalanceSnapshot | undefined
  let notice = ''

  function statusOf({ snapshot, stale, loading }: CanvasBalanceState): string {
    if (!stale) return notice || SETTLED[snapshot?.mode ?? 'UNKNOWN']
    if (snapshot) return '余额待同步，当前为上次记录'
    return loading ? '正在同步余额…' : '余额暂不可用，稍后重试'
  }

  return (state) => {
    const { snapshot, checkedAt } = state
    const change = shown && snapshot && changeBetween(shown, snapshot)
    // Clearing comes before setting, so a change of amounts that arrives together with a new mode
    // is still told.
    if (shown?.mode !== snapshot?.mode || !snapshot) notice = ''
    if (change) notice = `最近变动：${change}`
    shown = snapshot
    return {
      amount: snapshot ? money(snapshot.balance) : '—',
      frozen: `待结算预扣 ${snapshot ? money(snapshot.frozenAmount) : '—'}`,
      mode: snapshot ? MODES[snapshot.mode] : '',
      status: statusOf(state),
      refreshHint: checkedAt ? `刷新余额 · 最近同步：${new Date(checkedAt).toLocaleTimeString('zh-CN')}` : '刷新余额',
    }
  }
}

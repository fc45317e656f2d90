import { collapseWhitespace } from '@shared/text/plain-text'

const READY = '已|现在|当前|挂在|放在|准备好|等你|待你'
const DENIAL = /(?:没有|并无|未生成|无法生成|不能生成)[^。！？]{0,24}diff/i
const CLAIM = new RegExp(`(?:${READY})[^。！？]{0,80}diff|diff[^。！？]{0,80}(?:${READY}|待确认)`, 'i')
/** As the assistant is told to speak of a real one. */
const READY_PROPOSAL = /(?<![等待])提案(?:都|也)?(?:已经?)?(?:备好|准备好|就绪)(?!了?(?:之?后|再|吗))/

/** Whether a reply says that changes are waiting for review. Models say so without having proposed any. */
export function assistantClaimsPreparedDiff(reply: string): boolean {
  const text = collapseWhitespace(reply)
  const speaksOfDiff = /提案|写回|落库|确认/.test(text) && !DENIAL.test(text) && CLAIM.test(text)
  return speaksOfDiff || READY_PROPOSAL.test(text)
}

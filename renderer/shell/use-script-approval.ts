import { useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { isOneOf } from '@shared/values'
import { onScopeDispose, shallowReactive } from 'vue'

/** With a line break, or a mark that turns the direction of a text, an argument could read like another one. */
const withVisibleMarks = (text: string) =>
  text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (mark) => `\\u{${mark.codePointAt(0)!.toString(16)}}`)

/** A conversation may run a skill's script only when the author has read what it would run. */
export function useScriptApproval(): void {
  const confirm = useConfirm()
  /** Streams that have asked. One that has ended needs no answer. */
  const asking = shallowReactive(new Set<string>())
  const unsubscribe = platformApi.onAiStreamEvent(async (event) => {
    if (isOneOf(event.type, ['done', 'error', 'canceled'])) asking.delete(event.streamId)
    if (event.type !== 'script_proposed') return
    const { streamId, approvalId, skillId, script, args } = event
    asking.add(streamId)
    const isAllowed = await confirm({
      title: '允许 AI 运行这个脚本吗？',
      content: [
        `技能：${skillId}`,
        `脚本：${withVisibleMarks(script)}`,
        ...(args.length > 0 ? ['参数：', ...args.map(withVisibleMarks)] : ['没有参数']),
        '',
        '脚本可以读取和改写这台电脑上的文件。请只在参数是你自己要处理的文件时允许。',
      ].join('\n'),
      positiveText: '允许运行',
      negativeText: '不允许',
      unasked: true,
      holds: () => asking.has(streamId),
    })
    await platformApi.answerSkillScript({ approvalId, isAllowed }).catch(() => undefined)
  })
  onScopeDispose(unsubscribe)
}

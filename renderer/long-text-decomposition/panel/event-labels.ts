import type { LongTextEventKind } from '@shared/long-text-decomposition/vocabulary'

export const EVENT_LABELS: Record<LongTextEventKind, string> = {
  'job.created': '任务已创建',
  'job.session_rebound': '改用当前登录',
  'job.resumed': '任务开始执行',
  'job.pausing': '任务正在暂停',
  'job.paused': '任务已暂停',
  'job.cancelled': '任务已取消',
  'job.recovered': '中断后已恢复',
  'job.blocked': '任务需要处理',
  'job.finished': '自动处理结束',
  'unit.reused': '沿用已有成果',
  'unit.claimed': '步骤开始',
  'unit.activity': '有进展',
  'unit.staged': '收到一部分',
  'unit.saved': '成果已保存',
  'unit.failed': '步骤失败',
  'unit.interrupted': '步骤中断',
  'unit.retry_queued': '已排队重试',
  'unit.read_apart': '改为逐章重读',
  'unit.skipped': '已跳过读不成的章节',
  'unit.replanned_before_submission': '重新安排了顺序',
  'unit.split_after_output_exhaustion': '已拆分正文范围',
  'unit.output_batch_reduced': '改为每次少交一些',
  'units.added': '增加了步骤',
  'targeted.alias_search': '按别名补查',
  'coordinator.prepared': '下一批准备好了',
  'chapter.part_staged': '收到一章的一部分',
  'review.acknowledged': '审核已确认',
  'result.published': '文档已采纳',
}

const TIME = new Intl.DateTimeFormat('zh-CN', {
  ...{ month: '2-digit', day: '2-digit' },
  ...{ hour: '2-digit', minute: '2-digit', second: '2-digit' },
})

export const timeText = (iso: string) => TIME.format(new Date(iso))

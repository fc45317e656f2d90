/** The whole error text of work that the author stopped. Pages compare it, to show no error for it. */
export const TASK_STOPPED = '任务已停止'

/** Stands between what is wrong and what to do. The canvas adds advice of its own to a failure that lacks it. */
export const REMEDY = '。处理办法：'

export const SLOW_MODEL_ADVICE = '模型较慢时，可在设置中调高“AI 任务时限”'

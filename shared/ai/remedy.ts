/** Stands between what is wrong and what to do. The canvas adds advice of its own to a failure that lacks it. */
export const REMEDY = '。处理办法：'

/** Why a task has failed. The canvas has more than one name for it. */
export const failureReasons = (text: string) => ({
  fail_reason: text,
  failReason: text,
  failureReason: text,
  error: text,
  message: text,
})

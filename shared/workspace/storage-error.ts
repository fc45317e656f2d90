const MAX_SHOWN_LENGTH = 180

const SENTENCES: readonly [RegExp, string][] = [
  [/\b(?:EBUSY|ENOTEMPTY)\b|resource busy or locked/i, '部分文件仍被占用，请关闭相关文件后重试。'],
  [/\b(?:EACCES|EPERM)\b/, '部分文件暂时无法访问，请检查目录权限后重试。'],
  [/\bENOSPC\b/, '磁盘可用空间不足，请先释放一些空间后重试。'],
]

/** The sentence that the user sees for a failed clean-up, removal, copy or import. */
export function storageErrorMessage(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error ?? '')
  const sentence = SENTENCES.find(([pattern]) => pattern.test(text))?.[1]
  if (sentence) return sentence
  return text.trim() && text.length <= MAX_SHOWN_LENGTH ? text.trim() : '本机存储操作未完成，请在存储空间中重试。'
}

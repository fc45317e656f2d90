import { errorCode } from '../values'

const MAX_SHOWN_LENGTH = 180

const SENTENCES: readonly [RegExp, string][] = [
  [/\b(?:EBUSY|ENOTEMPTY)\b|resource busy or locked/i, '部分文件仍被占用，请关闭相关文件后重试。'],
  [/\b(?:EACCES|EPERM)\b/, '部分文件暂时无法访问，请检查目录权限后重试。'],
  [/\bENOSPC\b|^database or disk is full/, '磁盘可用空间不足，请先释放一些空间后重试。'],
  [/\bEROFS\b/, '所在的磁盘或目录是只读的，请换一个位置或开放写入权限后重试。'],
  [/^(?:File size \(\d+\) is greater|Cannot create a string longer)/, '文件太大，无法一次读取，请拆成几个较小的文件。'],
  [/\bEIO\b|^disk I\/O error|^unable to open database file/, '数据所在的磁盘读写出错，请检查它是否连接好。'],
]

/** A disk that is full, write-protected or out of reach. The same write can succeed later, unless its database has gone. */
export const isRefusedByDisk = (error: unknown): boolean =>
  /^(?:ENOSPC|EDQUOT|EROFS|EACCES|EPERM|EIO|SQLITE_(?:FULL|IOERR|CANTOPEN|READONLY(?!_DBMOVED)))/.test(errorCode(error))

const adviceIn = (text: string) => SENTENCES.find(([pattern]) => pattern.test(text))?.[1]

/** File system and database speak English, so what the author can do stands before it. Any other message stays as it is. */
export function withStorageAdvice(message: string): string {
  const isMissing = message.startsWith('ENOENT: ')
  const advice = isMissing
    ? '文件不存在，可能已被移动或删除。'
    : /^(?:E[A-Z]+: |database |disk I\/O|unable to open database|File size |Cannot create a string)/.test(message) &&
      adviceIn(message)
  return advice ? `${advice}（${message}）` : message
}

/** The sentence that the user sees for a failed clean-up, removal, copy or import. */
export function storageErrorMessage(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error ?? '')
  const sentence = adviceIn(text)
  if (sentence) return sentence
  return text.trim() && text.length <= MAX_SHOWN_LENGTH ? text.trim() : '本机存储操作未完成，请在存储空间中重试。'
}

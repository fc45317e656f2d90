import { errorCode } from '@shared/values'

export const isMissing = (error: unknown): boolean => errorCode(error) === 'ENOENT'

/** Nothing where a path does not exist; every other failure is passed on. */
export async function unlessMissing<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

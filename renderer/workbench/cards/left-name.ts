import type { MessageApi } from 'naive-ui'

/** For the author who has replaced the name in the whole book, and wants no trace of it. */
export function tellLeftName(message: MessageApi, name: string): void {
  if (name) message.info(`书里仍叫“${name}”，已记为别名，AI 才认得出；若全书都已改名，请把它删去`)
}

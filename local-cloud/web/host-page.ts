import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import { errorMessage } from '@shared/values'
import { Refusal } from '../http'
import type { Account } from '../state'
import type { WebHosts } from './hosts'

type ResultOf<M extends RequestMember> = Extract<AnswerOf<M>, { success: true }>

/** For work that goes on without a browser's page: to the account's host the backend is a page of its own then. */
export function createHostPage(hosts: Pick<WebHosts, 'of'>, pageId: string) {
  /** A refusal of the host has changed nothing; whatever else fails leaves that open. */
  return async function ask<M extends RequestMember>(account: Account, member: M, request: RequestOf<M>) {
    const { json } = await (await hosts.of(account)).call({ pageId, member, request })
    const answer = JSON.parse(Buffer.concat(json).toString())
    if (!answer.success) throw new Refusal(409, errorMessage(answer.error, '操作失败'))
    return answer as ResultOf<M>
  }
}

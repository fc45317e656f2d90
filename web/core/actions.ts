import type { AnswerOf, PlatformApi, RequestMember } from '@shared/channels'
import { asRecord, isRecord, trimmedText } from '@shared/values'
import { toActionBody } from '@shared/web-edition/action-body'
import { HOST_ACTIONS } from '../members'
import type { WebResult } from '../transport/http-error'
import type { WebContext } from './context'

/** The member's answer, which pages read beyond `error`: a closed dialog, a partial result. */
export function answerOf(context: WebContext, result: WebResult) {
  if (result.ok) return isRecord(result.data) ? result.data : { success: true, result: result.data }
  return isRecord(result.data) && result.data.success === false ? result.data : context.failure(result)
}

/** The same for a member whose channel has answered. */
export function answerTo<Member extends RequestMember>(context: WebContext, result: WebResult): AnswerOf<Member> {
  return answerOf(context, result) as unknown as AnswerOf<Member>
}

/** The members that the host answers by itself, each as one request. */
export function createActionMembers(context: WebContext): Partial<PlatformApi> {
  const members = Object.entries(HOST_ACTIONS).map(([member, path]) => {
    const send = async (request: unknown) => {
      const projectId = trimmedText(asRecord(request).projectId) || undefined
      return answerOf(
        context,
        await context.request(`/api/vq-web${path}`, 'POST', toActionBody(member, request), projectId),
      )
    }
    return [member, send]
  })
  return Object.fromEntries(members)
}

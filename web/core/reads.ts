import type { Envelope } from '@shared/channels'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import type { WebResult } from '../transport/http-error'
import { answerOf } from './actions'
import type { WebContext } from './context'

export interface Address {
  /** Below `/api/vq-web`. A segment `:name` is that field; the others go into the query. */
  path: string
  fields: UnknownRecord
  /** Fields that must be given, in the order in which a missing one is named. */
  needs?: readonly string[]
}

/** Members whose request is all in the address. A project among the fields is billed. */
export function createReads(context: WebContext) {
  const { request, dataOf, ok, required, queryString } = context

  async function ask(
    method: 'GET' | 'DELETE',
    { path, fields, needs = [] }: Address,
    read: (answer: WebResult) => object,
  ) {
    const query = { ...fields, ...Object.fromEntries(needs.map((name) => [name, trimmedText(fields[name])])) }
    const missing = needs.find((name) => !query[name])
    if (missing) return required(missing)
    const place = path.replace(/:(\w+)/g, (_, name: string) => {
      const segment = encodeURIComponent(trimmedText(query[name]))
      delete query[name]
      return segment
    })
    const search = queryString(query)
    const projectId = trimmedText(fields.projectId) || undefined
    return read(await request(`/api/vq-web${place}${search && `?${search}`}`, method, undefined, projectId))
  }

  return {
    /** With `orNull` what does not exist is no failure. */
    async read<Answer extends Envelope>(address: Address, { orNull = false } = {}): Promise<Answer> {
      const answer = await ask('GET', address, (result) => {
        if (result.ok) return ok(dataOf(result.data))
        return orNull && result.status === 404 ? ok(null) : answerOf(context, result)
      })
      return answer as Answer
    },
    /** `told` is what the answer leaves out. */
    async remove<Answer extends Envelope>(address: Address, told: object = { deleted: true }): Promise<Answer> {
      const answer = await ask('DELETE', address, (result) =>
        result.ok ? { success: true, ...told, ...asRecord(dataOf(result.data)) } : answerOf(context, result),
      )
      return answer as Answer
    },
  }
}

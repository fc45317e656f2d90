import type { Session } from './protocol'

/** Calls a function among the page's own scripts, given as its source text. Arguments and answer travel as JSON. */
export async function callPageFunction(session: Session, source: string, args: unknown[]): Promise<unknown> {
  // As text, since an object literal would take a "__proto__" key for the prototype.
  const expression = `(async (args) => {
    try { return JSON.stringify({ value: await (${source})(...JSON.parse(args)) }) }
    catch (error) { return JSON.stringify({ error: String(error?.message ?? error) }) }
  })(${JSON.stringify(JSON.stringify(args))})`
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  const answer: { value?: unknown; error?: string } = JSON.parse(result.value)
  if (answer.error !== undefined) throw new Error(answer.error)
  return answer.value
}

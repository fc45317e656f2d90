import type { Session } from './protocol'

/** Runs a function of the layer's page side, in a world of its own that the page's scripts cannot reach. */
export async function callInPage(
  { session, id: frameId }: { session: Session; id: string },
  pageScript: string,
  name: string,
  argument: unknown,
  byValue: boolean,
) {
  const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId, worldName: 'desktop' })
  const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
    executionContextId,
    functionDeclaration: `function (argument) {\n${pageScript}\nreturn desktopPage.${name}(argument)\n}`,
    arguments: [{ value: argument }],
    awaitPromise: true,
    userGesture: true,
    returnByValue: byValue,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result
}

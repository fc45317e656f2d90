/*
 * Asks the backend about pictures that are already there: reading one, checking those of
 * characters, describing colours and styles, and listing what a project has. Most calls go through
 * `send`, which posts the fields and shapes the answer for the member. Slow ones are wrapped in
 * `runLong`, and project reads share one helper that asks nothing without a project id.
 */
import type { AnswerOf, RequestMember } from '@shared/channels'
import { asRecord, trimmedText } from '@shared/values'
import { answerTo } from '../core/actions'
import type { WebContext } from '../core/context'
import type { WebMembers } from '../members'
import { ASSETS } from './generation'

const AI = '/api/vq-web/ai/generate'

/** What the backend knows of pictures that it has. */
export function createStoredImageMembers(context: WebContext) {
  const { request, queryString, required, notify, captureFence, runLong } = context

  async function send<Member extends RequestMember>(path: string, fields?: object): Promise<AnswerOf<Member>> {
    const { projectId } = asRecord(fields)
    // Only a text counts as the project of the request; anything else leaves it undefined.
    const billed = typeof projectId === 'string' ? projectId : undefined
    return answerTo<Member>(context, await request(path, 'POST', fields, billed))
  }

  /** The backend tells of a check when it is done. */
  async function check<Member extends 'validateCharacterAssets' | 'validateAllCharacterAssets'>(
    action: Member,
    payload: object,
  ): Promise<AnswerOf<Member>> {
    // Taken before the long wait, so the progress told afterwards belongs to the session that
    // asked for the check.
    const fence = captureFence()
    // The action follows the payload, so a field of that name in the payload cannot change which
    // check runs.
    const answer = await runLong('', () => send<Member>(ASSETS, { ...payload, action }))
    const { progress } = asRecord(answer)
    if (answer.success && progress) notify('onCharacterAssetValidationProgress', progress, fence)
    return answer
  }

  // Gives an empty text instead of a promise when the project id is blank. The callers' `!answer`
  // catches that and names the missing field, and no request is sent.
  function readOfProject(action: string, payload: unknown) {
    const projectId = trimmedText(asRecord(payload).projectId)
    return projectId && request(`${ASSETS}?${queryString({ action, projectId })}`, 'GET', undefined, projectId)
  }

  return {
    async readAssetImage({ path, variant }) {
      const answer = await request(`${ASSETS}?${queryString({ path, variant })}`)
      if (answer.ok) return answerTo<'readAssetImage'>(context, answer)
      // The backend's own code says more than that of the transport, so the latter serves only
      // when the former is blank or missing.
      const errorCode = trimmedText(asRecord(answer.data).errorCode) || answer.error.code
      return { ...context.failure(answer), errorCode }
    },
    renderAnnotatedAssetImage: (payload) =>
      send<'renderAnnotatedAssetImage'>('/api/vq-web/media/light', { operation: 'annotated-asset-image', ...payload }),
    extractSceneColorPalettePrompt: (payload) =>
      runLong('', () =>
        send<'extractSceneColorPalettePrompt'>(AI, { task: 'extract-scene-color-palette-prompt', ...payload }),
      ),
    analyzeVisualStyleReferences: (payload) =>
      runLong('', () =>
        send<'analyzeVisualStyleReferences'>(AI, { task: 'analyze-visual-style-references', ...payload }),
      ),

    validateCharacterAssets: (payload) => check('validateCharacterAssets', payload),
    validateAllCharacterAssets: (payload) => check('validateAllCharacterAssets', payload),

    async listWorkspaceImagePublicationStatuses(payload) {
      const answer = await readOfProject('listPublicationStatuses', payload)
      if (!answer) return required('projectId')
      return answerTo<'listWorkspaceImagePublicationStatuses'>(context, answer)
    },
    async getWorkspaceCloudAssetLibrarySnapshot(payload) {
      const answer = await readOfProject('assetLibrarySnapshot', payload)
      if (!answer) return required('projectId')
      const read = answerTo<'getWorkspaceCloudAssetLibrarySnapshot'>(context, answer)
      // By the status the page tells a lost access from a passing failure.
      return answer.ok ? read : { ...context.failure(answer), status: answer.status }
    },
    /** A browser has no files of its own. */
    recoverLocalWorkspaceImages: async (payload) => ({
      success: true,
      projectId: trimmedText(payload.projectId),
      recoveredPaths: [],
      skipped: true,
    }),
  } satisfies WebMembers
}

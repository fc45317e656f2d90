// The line that works on a finished video. This cloud cannot do that: it gives the video back as it came, for tests.
import { asText, finiteNumber, type UnknownRecord } from '@shared/values'
import type { CanvasUploads } from '../canvas/uploads'
import { Refusal } from '../http'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'
import type { VideoTasks } from '../video-tasks/jobs'

const MEDIA_KIT = '/api/desktop/seedance/media-kit'

/**
 * All four fields are required; an empty one counts as missing, and the refusal names the first
 * that fails. The `!` marks below rest on this check.
 */
function readIdentity(body: UnknownRecord) {
  const [projectId, clientRequestId, model, operation] = ['projectId', 'clientRequestId', 'model', 'operation'].map(
    (name) => {
      const value = asText(body[name])
      if (!value) throw new Refusal(400, `缺少 ${name}`)
      return value
    },
  )
  return { projectId: projectId!, clientRequestId: clientRequestId!, model: model!, operation: operation! }
}

export function mediaKitRoutes(videos: VideoTasks, uploads: CanvasUploads): Route[] {
  // Looks only among this account's uploads, so a session of another account is answered as not
  // found.
  function requireSession({ request: { body } }: Exchange, account: Account) {
    const session = uploads.find(account.id, body.sessionId)
    if (!session) throw new Refusal(404, '上传会话不存在')
    return session
  }

  // The first of two steps: it hands out a session and an address to PUT the video to, and
  // `submit` later takes that session's id.
  async function open({ request: { body }, answer }: Exchange, account: Account) {
    const { clientRequestId } = readIdentity(body)
    // A request id that already has a task gets that task back before a size is asked for or a
    // session is opened, so a repeated call needs no second upload.
    const earlier = videos.ofAccount(account.id).find((task) => task.clientRequestId === clientRequestId)
    if (earlier) return answer.json({ success: true, task: videos.describe(earlier) })
    if (!finiteNumber(body.sizeBytes)) throw new Refusal(400, '缺少 sizeBytes')
    // No bytes are passed yet: the entry only provides an id and an address, and `submit` asks
    // `hasArrived` about the content.
    const session = await uploads.add(account.id, asText(body.mimeType))
    const uploadUrl = uploads.addressOf(session, 'PUT')
    await answer.json({ success: true, sessionId: session.id, method: 'PUT', uploadUrl })
  }

  async function submit(exchange: Exchange, account: Account) {
    const session = requireSession(exchange, account)
    if (!(await uploads.hasArrived(session))) throw new Refusal(409, '视频没有上传完整，请重新上传')
    const { operation, ...identity } = readIdentity(exchange.request.body)
    // Prompt, duration, ratio and resolution stay blank because the task works on an existing
    // video, which goes along as its single reference.
    const task = await videos.submit(account.id, {
      ...identity,
      ...{ operation, line: 'volcengine-mediakit', prompt: '', duration: 0, ratio: '', resolution: '' },
      generateAudio: false,
      references: [{ kind: 'video', url: uploads.addressOf(session) }],
    })
    await exchange.answer.json({ success: true, task: videos.describe(task) })
  }

  return [
    route('POST', `${MEDIA_KIT}/input-upload`, open),
    route('DELETE', `${MEDIA_KIT}/input-upload`, async (exchange, account) => {
      await uploads.remove(requireSession(exchange, account))
      await exchange.answer.json({ success: true })
    }),
    route('POST', `${MEDIA_KIT}/tasks`, submit),
  ]
}

/*
 * Moves the files of synced works between a device and this cloud. An upload takes up to three
 * calls: signing gives an address unless the content is already stored, a PUT to that address
 * brings the bytes, and a commit records the asset with its works. Bytes are kept in `files` by
 * their SHA-256 and the records in `assets` by work, so one stored file can serve several works. A
 * download turns an asset's id into a signed address, which the open media route then answers.
 */
import { sha256Of } from '@main/support/file-digests'
import type {
  AssetDownloadAnswer,
  CloudProjectRecord,
  CommitAssetAnswer,
  ResolveAssetsAnswer,
  SignUploadAnswer,
} from '@shared/cloud-sync/wire'
import { trimmedList } from '@shared/values'
import { Refusal, readBody } from '../http'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'
import { assetIdOf, objectKeyOf } from '../sync/assets'
import { readAsset } from '../sync/requests'
import { memberOf, type WorkspaceSync } from '../sync/service'
import { SIGNED_SECONDS } from '../sync/signed-addresses'
import type { Member } from '../sync/works'
import { WORKSPACE_SYNC_API } from './workspace-sync'

const MAX_FILE_BYTES = 50 * 1024 * 1024

/**
 * Used for signing and, with `:sha256` as its argument, for the route patterns, so the signed
 * paths and the served ones keep the same form.
 */
const mediaPath = (sha256: string) => `/media/${sha256}`

export function syncAssetRoutes({ works, assets, files, addresses }: WorkspaceSync): Route[] {
  /** A file names only the local project, which can be the account's own work and the team's. */
  function worksOf(member: Member, localProjectId: string): CloudProjectRecord[] {
    const found = works.list(member).filter((work) => work.localProjectId === localProjectId)
    if (!found[0]) throw new Refusal(404, '云端没有这部作品，无法保存它的资源', { code: 'NOT_FOUND' })
    const open = found.filter(({ deletedAt }) => !deletedAt)
    // Deleted works count only when nothing else matches; then the first of them is left to
    // `works.open`. The result holds at least one work, or the function throws.
    return open.length ? open : [works.open(member, found[0].cloudProjectId)]
  }

  async function signUpload(exchange: Exchange, account: Account): Promise<void> {
    const asset = readAsset(exchange.request.body)
    // Called only for its refusal: nobody gets an upload address for a project that has no work in
    // the cloud.
    worksOf(memberOf(exchange, account), asset.projectId)
    if (asset.size > MAX_FILE_BYTES) throw new Refusal(413, '资源超过 50 MB 上限', { code: 'PAYLOAD_TOO_LARGE' })
    const { sha256, mime } = asset
    const identity = { assetId: assetIdOf(asset), objectKey: objectKeyOf(asset) }
    // Content already stored under this digest needs no second upload, whichever work it came
    // from, and the caller can go on to commit.
    const answer: SignUploadAnswer = (await files.read(sha256))
      ? { ...identity, alreadyUploaded: true }
      : {
          ...identity,
          uploadUrl: addresses.sign('PUT', mediaPath(sha256), mime),
          method: 'PUT',
          headers: { 'Content-Type': mime },
        }
    await exchange.answer.json(answer)
  }

  async function commit(exchange: Exchange, account: Account): Promise<void> {
    const asset = readAsset(exchange.request.body)
    const { sha256, size, mime } = asset
    const stored = await files.read(sha256)
    // With nothing stored the length is undefined, so a missing file fails here like one of the
    // wrong size. The size is enough to compare, as `receive` has already checked the digest.
    if (stored?.length !== size) {
      throw new Refusal(409, '资源没有上传完整，请重新上传', { code: 'ASSET_CONTENT_MISMATCH' })
    }
    // The asset is recorded in each matching work, and the answer carries the time of the last
    // save. `worksOf` never gives an empty list, so the loop runs at least once.
    let updatedAt = ''
    for (const work of worksOf(memberOf(exchange, account), asset.projectId)) updatedAt = assets.save(work, asset)
    const identity = { assetId: assetIdOf(asset), objectKey: objectKeyOf(asset), objectVersionId: sha256 }
    await exchange.answer.json({ ...identity, sha256, size, mime, updatedAt } satisfies CommitAssetAnswer)
  }

  async function locate(exchange: Exchange, account: Account): Promise<void> {
    const member = memberOf(exchange, account)
    const holders = works.list(member).filter((work) => assets.find(work, exchange.params.id!))
    // Several works can hold the same asset. One that is not deleted goes first: of a deleted and
    // a live holder, the live one is taken whatever their order.
    const holder = holders.find(({ deletedAt }) => !deletedAt) ?? holders[0]
    const asset = holder && assets.find(works.open(member, holder.cloudProjectId), exchange.params.id!)
    // A record alone is not enough: without its bytes, the signed address would lead to nothing.
    if (!asset || !(await files.read(asset.sha256))) throw new Refusal(404, '云端资源不存在', { code: 'NOT_FOUND' })
    const { sha256, size, mime } = asset
    const signedUrl = addresses.sign('GET', mediaPath(sha256), mime)
    const answer: AssetDownloadAnswer = { signedUrl, mimeType: mime, sha256, size, expiresIn: SIGNED_SECONDS }
    await exchange.answer.json(answer)
  }

  function resolve(exchange: Exchange, account: Account): Promise<void> {
    const work = works.open(memberOf(exchange, account), exchange.params.id!)
    const paths = trimmedList(exchange.request.body.localPaths)
    // Paths without an asset drop out, so the answer can be shorter than the question and its
    // positions need not match.
    const found = paths.flatMap((localPath) => assets.resolve(work, localPath) ?? [])
    return exchange.answer.json({ assets: found } satisfies ResolveAssetsAnswer)
  }

  async function receive({ request, params, body, answer }: Exchange): Promise<void> {
    // Checked before the body is read, so that a request without a valid address is turned away
    // first.
    addresses.check('PUT', request.path, request.query)
    const bytes = await readBody(body)
    const sha256 = sha256Of(bytes)
    // The digest is computed from the bytes that arrived, since signing and committing both rely
    // on a stored file matching its name.
    if (sha256 !== params.sha256) throw new Refusal(400, '上传的内容与声明的 SHA-256 不一致')
    await files.write(sha256, bytes)
    await answer.json({})
  }

  async function send({ request, params, answer }: Exchange): Promise<void> {
    // The content type comes from the signed address, because `files` is asked by digest alone.
    const type = addresses.check('GET', request.path, request.query)
    const bytes = await files.read(params.sha256!)
    if (!bytes) throw new Refusal(404, '云端资源不存在')
    await answer.send(200, type, bytes)
  }

  return [
    route('POST', `${WORKSPACE_SYNC_API}/assets/sign-upload`, signUpload),
    route('POST', `${WORKSPACE_SYNC_API}/assets/commit`, commit),
    route('GET', `${WORKSPACE_SYNC_API}/assets/:id/download`, locate),
    route('POST', `${WORKSPACE_SYNC_API}/projects/:id/assets/resolve`, resolve),
    // The signature in the address is the right.
    { method: 'PUT', path: mediaPath(':sha256'), open: true, streamed: true, handle: receive },
    { method: 'GET', path: mediaPath(':sha256'), open: true, handle: send },
  ]
}

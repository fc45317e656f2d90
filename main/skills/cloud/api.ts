// The cloud's three skill requests. Every answer is checked before any of it becomes a path or an address.
import { discardBody, readJson } from '@main/cloud/answers'
import type { CloudFetch } from '@main/cloud/fetch'
import type { CloudRequestInit } from '@main/cloud/transport/request'
import { readLimitedBody } from '@main/support/download'
import { asList, asRecord, asText } from '@shared/values'
import { assertSkillSegment, isChecksum, isSkillSegment, MAX_ARCHIVE_BYTES, type SkillRelease } from './layout'

const PLOTVANE_SKILL_CLIENT = 'plotvane-desktop'
const PLOTVANE_AGENT_TYPE = 'writing-agent'
const SKILLS_PATH = '/api/desktop/skills'
const PLACEHOLDER_ORIGIN = 'https://cloud.invalid'
const REQUEST_LIMIT_MS = 60_000
const MAX_CATALOG_ITEMS = 2000

export class SkillServiceError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message)
  }
}

export interface CloudSkillCatalogItem {
  skillId: string
  name: string
  summary: string
  /** "published", "deprecated", "draft" or "disabled". */
  status: string
  defaultChannel: string
}

interface ResolvedRelease extends SkillRelease {
  artifactUrl: string
  /** It starts at `SKILL.md` and needs no remote service. */
  isSupported: boolean
}

/** The release's own archive on the cloud's own host, or a failure. */
export function artifactPathOf({ skillId, version, artifactUrl }: ResolvedRelease): string {
  const expected = `${SKILLS_PATH}/artifacts/${encodeURIComponent(skillId)}/${encodeURIComponent(version)}`
  const url = artifactUrl.startsWith('/') && URL.parse(artifactUrl, PLACEHOLDER_ORIGIN)
  if (!url || url.origin !== PLACEHOLDER_ORIGIN || url.pathname !== expected || url.hash) {
    throw new Error('SKILL_ARTIFACT_URL_INVALID')
  }
  url.searchParams.set('client', PLOTVANE_SKILL_CLIENT)
  return url.pathname + url.search
}

export type CloudSkillApi = ReturnType<typeof createCloudSkillApi>

/** `assertScope` fails once the account is no longer the one that asked. */
export function createCloudSkillApi(cloudFetch: CloudFetch, appVersion: string, assertScope: () => Promise<void>) {
  async function request<T>(path: string, read: (response: Response) => Promise<T>, init?: CloudRequestInit) {
    await assertScope()
    const response = await cloudFetch(path, { ...init, signal: AbortSignal.timeout(REQUEST_LIMIT_MS) })
    try {
      await assertScope()
      if (!response.ok) throw new SkillServiceError(`云技能请求失败（HTTP ${response.status}）`, response.status)
      return await read(response)
    } finally {
      await discardBody(response)
    }
  }

  async function readCatalog(): Promise<CloudSkillCatalogItem[]> {
    const { items } = asRecord(await request(`${SKILLS_PATH}/catalog?client=${PLOTVANE_SKILL_CLIENT}`, readJson))
    if (!Array.isArray(items) || items.length > MAX_CATALOG_ITEMS) throw new Error('SKILL_CATALOG_INVALID')
    return items.map(asRecord).map(({ skillId, name, summary, status, defaultChannel }) => {
      assertSkillSegment(skillId)
      return {
        skillId,
        name: asText(name),
        summary: asText(summary),
        status: asText(status),
        defaultChannel: asText(defaultChannel),
      }
    })
  }

  async function resolve({ skillId, defaultChannel: channel }: CloudSkillCatalogItem): Promise<ResolvedRelease> {
    const asked = { skillId, channel, appVersion, client: PLOTVANE_SKILL_CLIENT, agentType: PLOTVANE_AGENT_TYPE }
    const init = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(asked) }
    const answer = asRecord(await request(`${SKILLS_PATH}/resolve`, readJson, init))
    const { resolvedVersion: version, checksum } = answer
    if (!isSkillSegment(version) || !isChecksum(checksum) || answer.skillId !== skillId || answer.channel !== channel) {
      throw new Error('SKILL_RESOLVE_INVALID')
    }
    const { entry, remoteDependencies } = asRecord(answer.manifest)
    const isSupported = entry === 'SKILL.md' && asList(remoteDependencies).length === 0
    return { skillId, version, checksum: checksum.toLowerCase(), artifactUrl: asText(answer.artifactUrl), isSupported }
  }

  function download(path: string): Promise<Buffer> {
    const tooLargeMessage = 'SKILL_ARCHIVE_TOO_LARGE'
    return request(path, async (response) => {
      if (Number(response.headers.get('content-length')) > MAX_ARCHIVE_BYTES) throw new Error(tooLargeMessage)
      if (!response.body) throw new Error('SKILL_ARCHIVE_EMPTY')
      const bytes = await readLimitedBody(response, { maxBytes: MAX_ARCHIVE_BYTES, tooLargeMessage })
      await assertScope()
      return bytes
    })
  }

  return { readCatalog, resolve, download }
}

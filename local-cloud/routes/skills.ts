/*
 * Lists the skills on a shelf, resolves one to its version and serves its archive. Resolving and
 * downloading both pass through `offered`, which refuses drafts and disabled skills, whereas the
 * catalogue shows the listed skills with their status.
 */
import { asText, pickFields } from '@shared/values'
import { Refusal } from '../http'
import { type Route, route } from '../route'
import type { PublishedSkill, SkillShelf } from '../skills/shelf'

export function skillRoutes(shelf: SkillShelf): Route[] {
  async function offered(skillId = ''): Promise<PublishedSkill> {
    const skill = await shelf.find(skillId)
    if (!skill) throw new Refusal(404, `没有这个技能：${skillId}`)
    if (skill.status === 'draft' || skill.status === 'disabled') throw new Refusal(403, `技能已禁用：${skillId}`)
    return skill
  }

  return [
    route('GET', '/api/desktop/skills/catalog', async ({ answer }) => {
      const listed = pickFields(await shelf.list(), 'skillId', 'name', 'summary', 'status')
      await answer.json({ items: listed.map((item) => ({ ...item, defaultChannel: 'stable' })) })
    }),
    route('POST', '/api/desktop/skills/resolve', async ({ request: { body }, answer }) => {
      const { skillId, version, checksum, artifactUrl, manifest } = await offered(asText(body.skillId))
      await answer.json({ skillId, channel: body.channel, resolvedVersion: version, checksum, artifactUrl, manifest })
    }),
    route('GET', '/api/desktop/skills/artifacts/:skillId/:version', async ({ params, answer }) => {
      const { version, bytes } = await offered(params.skillId)
      // `offered` yields a single version of a skill, so an address that names a different one
      // gets 404 instead of bytes that would not match it.
      if (version !== params.version) throw new Refusal(404, `没有这个版本：${params.version}`)
      await answer.send(200, 'application/zip', bytes, { 'content-length': String(bytes.length) })
    }),
  ]
}

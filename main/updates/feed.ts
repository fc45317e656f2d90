import { readFileSync } from 'node:fs'

/** The placeholder of the documentation, and the canvas component's feeds, which offer another product. */
const FOREIGN_FEED = /example\.invalid|tidewren|wrentide|reed[-_]?heron/i

export function normalizeVqFeedUrl(value = ''): string | undefined {
  const text = value.trim().replace(/\/+$/, '')
  if (!URL.canParse(text)) return undefined
  const { protocol, hostname, pathname } = new URL(text)
  return protocol === 'https:' && !FOREIGN_FEED.test(hostname + pathname) ? text : undefined
}

function readPackagedVqFeedUrl(file: string): string | undefined {
  let description: string
  try {
    description = readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
  if (!/^[ \t]*provider:[ \t]*generic[ \t]*$/im.test(description)) return undefined
  const value = /^[ \t]*url:(.*)$/im.exec(description)?.[1] ?? ''
  return normalizeVqFeedUrl(value.trim().replace(/^['"]|['"]$/g, ''))
}

/** `packagedFeedFile` is the `app-update.yml` that an installer puts among the resources. */
export function resolveFeedUrl(env: NodeJS.ProcessEnv, packagedFeedFile: string): string | undefined {
  return normalizeVqFeedUrl(env.PLOTVANE_UPDATE_URL || env.COS_BASE_URL) ?? readPackagedVqFeedUrl(packagedFeedFile)
}

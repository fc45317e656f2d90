import { asText } from '@shared/values'
import { hasControlCharacter } from './paths'

interface BillingProject {
  projectId: string
  projectName: string
}

let context: BillingProject = { projectId: '', projectName: '' }

/** The project that requests without one of their own are billed to. */
export const getWebBillingProjectContext = (): BillingProject => ({ ...context })

export function setWebBillingProjectContext(project: BillingProject): void {
  context = { ...project }
}

const clean = (text: string) => [...text.trim()].filter((character) => !hasControlCharacter(character)).join('')

/** No project id means the page's own project; an empty one bills nobody. */
export function resolveBillingProject(
  requested?: { projectId?: string | null; projectName?: string } | null,
): BillingProject {
  if (requested?.projectId == null) return getWebBillingProjectContext()
  const projectId = clean(requested.projectId).slice(0, 128)
  const own = projectId === context.projectId ? context.projectName : ''
  return { projectId, projectName: requested.projectName === undefined ? own : clean(requested.projectName) }
}

/** Every byte but those that mean themselves in any address. */
const percentEncoded = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)

export function buildVqBillingProjectHeaders(projectId: unknown, projectName: unknown): Record<string, string> {
  const id = asText(projectId).trim()
  const name = asText(projectName)
  if (!id || hasControlCharacter(id) || /[\r\n\0]/.test(name)) return {}
  const headers = { 'x-vq-billing-project-id': id.slice(0, 128) }
  if (!name) return headers
  const shown = [...name.replace(/\p{Surrogate}/gu, '\ufffd')].slice(0, 100).join('')
  return { ...headers, 'x-vq-billing-project-name': percentEncoded(shown) }
}

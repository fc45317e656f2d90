import { posix } from 'node:path'
import { elements, spansOf } from '@shared/text/spans'
import { errorMessage, uniqueBy } from '@shared/values'
import { decodeText } from './decode-text'
import { attributeOf, tagsOf } from './xml'
import { openZip, UnpackLimitError, type ZipArchive } from './zip'

export interface EpubExtraction {
  totalDocuments: number
  extractedDocuments: number
  /** The manifest `href` of each document that could not be read. */
  failedDocuments: string[]
  partial: boolean
}

/** The text that one document adds to the book; empty when it has none. */
export type SectionRule = (html: string) => string

export function firstElement(html: string, names: string): string | undefined {
  const [first] = spansOf(html, elements(names))
  return first?.inner
}

function readingOrder(opf: string): { hrefs: string[]; hasSpine: boolean } {
  const manifest = new Map<string, { href: string; mediaType: string }>()
  for (const tag of tagsOf(opf, 'item')) {
    const [id, href] = [attributeOf(tag, 'id'), attributeOf(tag, 'href')]
    if (id && href) manifest.set(id, { href, mediaType: attributeOf(tag, 'media-type') })
  }
  const spine = tagsOf(opf, 'itemref').flatMap((tag) => attributeOf(tag, 'idref') || [])
  if (spine.length > 0) return { hrefs: spine.flatMap((id) => manifest.get(id)?.href ?? []), hasSpine: true }
  const pages = [...manifest.values()].filter(({ mediaType }) => /html/i.test(mediaType))
  // Page 10 follows page 9.
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  return { hrefs: pages.map(({ href }) => href).sort(compare), hasSpine: false }
}

async function readText(zip: ZipArchive, name: string): Promise<string | undefined> {
  const bytes = await zip.read(name)
  return bytes && decodeText(bytes).replace(/\r\n?/g, '\n')
}

/** Nothing when the document is missing or damaged. A path that leaves the archive names no entry. */
async function readDocument(zip: ZipArchive, directory: string, href: string): Promise<string | undefined> {
  const path = posix.join(directory, href.replace(/#.*/s, ''))
  try {
    return await readText(zip, zip.has(path) ? path : decodeURIComponent(path))
  } catch (error) {
    if (error instanceof UnpackLimitError) throw error
    return undefined
  }
}

async function readPackage(zip: ZipArchive): Promise<{ opf: string; directory: string }> {
  if (zip.has('META-INF/encryption.xml') || zip.has('META-INF/rights.xml'))
    throw new Error('暂不支持带 DRM/加密资源的 EPUB，请导入未加密版本。')
  const container = await readText(zip, 'META-INF/container.xml')
  if (container === undefined) throw new Error('EPUB 缺少 META-INF/container.xml。')
  const path = attributeOf(tagsOf(container, 'rootfile')[0] ?? '', 'full-path')
  if (!path) throw new Error('EPUB 找不到 OPF package 文档。')
  const opf = await readDocument(zip, '', path)
  if (opf === undefined) throw new Error(`EPUB 缺少 OPF：${path}`)
  return { opf, directory: posix.dirname(path) }
}

export async function extractEpubText(bytes: Buffer, sectionOf: SectionRule) {
  const zip = await openZip(bytes).catch((error) => {
    throw new Error(`EPUB 文件无法打开：${errorMessage(error)}`)
  })
  const { opf, directory } = await readPackage(zip)
  const { hrefs: named, hasSpine } = readingOrder(opf)
  const hrefs = uniqueBy(named, (href) => posix.normalize(href.replace(/#.*/s, '')))
  const sections: string[] = []
  const failedDocuments: string[] = []
  for (const href of hrefs) {
    const html = await readDocument(zip, directory, href)
    const section = html && sectionOf(html)
    if (html === undefined) failedDocuments.push(href)
    else if (section) sections.push(section)
  }
  if (sections.length === 0) throw new Error('EPUB 没有可读取的正文 XHTML/HTML 文档。')
  const extraction: EpubExtraction = {
    totalDocuments: hrefs.length,
    extractedDocuments: sections.length,
    failedDocuments,
    partial: !hasSpine || sections.length < hrefs.length,
  }
  return { text: sections.join('\n\n'), extraction }
}

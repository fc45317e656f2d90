// Manuscript files for tests.
import { buffer } from 'node:stream/consumers'
import { Document, Packer, Paragraph, TextRun } from 'docx'
import { ZipFile } from 'yazl'

let gbkCodes: Map<string, number[]> | undefined

/** Node decodes GBK but does not encode it, so the table is read off the decoder. */
export function encodeGbk(text: string): Buffer {
  if (!gbkCodes) {
    const decoder = new TextDecoder('gbk')
    gbkCodes = new Map()
    for (let lead = 0x81; lead <= 0xfe; lead++) {
      for (let trail = 0x40; trail <= 0xfe; trail++) {
        const character = decoder.decode(Uint8Array.of(lead, trail))
        if (!gbkCodes.has(character)) gbkCodes.set(character, [lead, trail])
      }
    }
  }
  return Buffer.from([...text].flatMap((character) => gbkCodes?.get(character) ?? character.charCodeAt(0)))
}

/** A line feed inside a paragraph becomes a manual line break. */
export function aDocx(paragraphs: string[]): Promise<Buffer> {
  const runsOf = (paragraph: string) =>
    paragraph.split('\n').map((text, index) => new TextRun({ text, break: Math.min(index, 1) }))
  const children = paragraphs.map((paragraph) => new Paragraph({ children: runsOf(paragraph) }))
  return Packer.toBuffer(new Document({ sections: [{ children }] }))
}

export function aZip(files: Record<string, string>): Promise<Buffer> {
  const zip = new ZipFile()
  for (const [name, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), name, { compress: false })
  zip.end()
  return buffer(zip.outputStream)
}

/** The files of an EPUB with these page bodies. Their names need escaping, and the manifest lists them backwards. */
export function epubFiles(bodies: string[], title = '灯船'): Record<string, string> {
  const item = (index: number) =>
    `<item id="d${index}" href="${encodeURI(`正文/a ${index}`)}&amp;.xhtml#top" media-type="application/xhtml+xml"/>`
  const indexes = [...bodies.keys()]
  const spine = indexes.map((index) => `<itemref idref='d${index}'/>`).join('')
  const pages = bodies.map((body, index) => [
    `OEBPS/正文/a ${index}&.xhtml`,
    `<html><head><title>${title}</title><style>p{}</style></head><body>${body}</body></html>`,
  ])
  return {
    'META-INF/container.xml': '<rootfiles><rootfile full-path="OEBPS/book.opf"/></rootfiles>',
    'OEBPS/book.opf': `<manifest>${indexes.toReversed().map(item).join('')}</manifest><spine>${spine}</spine>`,
    ...Object.fromEntries(pages),
  }
}

// Imported novels hold control characters and halves of surrogate pairs; one of them makes a document unreadable.
const FORBIDDEN_IN_XML = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu

export async function buildChapterDocx(rawTitle: string, content: string): Promise<Uint8Array> {
  const { Document, HeadingLevel, Packer, Paragraph, TextRun } = await import('docx')
  const title = rawTitle.replace(FORBIDDEN_IN_XML, '')
  const heading = new Paragraph({
    heading: HeadingLevel.HEADING_1,
    children: [new TextRun({ text: title, bold: true, size: 36 })],
  })
  const paragraphs = content
    .replace(FORBIDDEN_IN_XML, '')
    .split(/\r?\n/)
    .map((line) => new Paragraph({ spacing: { line: 360 }, children: [new TextRun({ text: line.trim(), size: 24 })] }))
  const styles = {
    default: {
      document: { run: { font: { ascii: 'Times New Roman', eastAsia: '宋体' } } },
      heading1: { run: { color: '000000' }, paragraph: { spacing: { after: 240 } } },
    },
  }
  return Packer.toBuffer(
    new Document({ creator: '砚舟写作', title, styles, sections: [{ children: [heading, ...paragraphs] }] }),
  )
}

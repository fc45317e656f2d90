import { createWriteStream } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { Refusal } from '../http'

export interface UploadedFile {
  /** The field of the form. */
  field: string
  /** As the author's machine calls it. */
  name: string
  path: string
}

export interface ReceivedForm {
  /** A field that comes more than once is a list. */
  fields: Record<string, string | string[]>
  files: UploadedFile[]
  /** Holds the files, and goes with them. */
  folder: string
}

const MAX_TEXT_BYTES = 64 * 1024 * 1024

/** Parts the pieces of a body at marks, without ever holding more than a piece and a mark. */
function createMarkReader(pieces: AsyncIterable<Buffer>) {
  async function* withEnd() {
    // The first boundary may stand at the very beginning, the last one at the very end.
    yield Buffer.from('\r\n')
    yield* pieces
    yield Buffer.from('\r\n')
  }
  const source = withEnd()
  let rest: Buffer = Buffer.alloc(0)

  return async function* until(mark: string): AsyncGenerator<Buffer> {
    for (;;) {
      const at = rest.indexOf(mark)
      const end = at < 0 ? Math.max(0, rest.length - Buffer.byteLength(mark) + 1) : at
      if (end > 0) yield rest.subarray(0, end)
      rest = rest.subarray(at < 0 ? end : at + Buffer.byteLength(mark))
      if (at >= 0) return
      const { done, value } = await source.next()
      if (done) throw new Refusal(400, '上传内容不完整，请重试')
      rest = Buffer.concat([rest, value])
    }
  }
}

async function textOf(pieces: AsyncIterable<Buffer>): Promise<string> {
  const read: Buffer[] = []
  let size = 0
  for await (const piece of pieces) {
    size += piece.length
    if (size > MAX_TEXT_BYTES) throw new Refusal(413, '请求内容过大')
    read.push(piece)
  }
  return Buffer.concat(read).toString()
}

/** Browsers write the quotes and line breaks in a name as these escapes, and nothing else. */
function parameterOf(head: string, parameter: string): string | undefined {
  const value = new RegExp(`[;\\s]${parameter}="([^"]*)"`, 'i').exec(head)?.[1]
  return value?.replace(/%(?:22|0D|0A)/g, (code) => decodeURIComponent(code))
}

// Imports go by the ending and show the name, so the file keeps both; as a path the name must mean nothing. Disks take 255
// bytes, of which a Chinese character needs three.
// biome-ignore lint/suspicious/noControlCharactersInRegex: no file name holds them.
const safeName = (name: string) => basename(name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')).slice(-80) || 'file'

/** Reads a browser's form while it arrives: texts into memory, files onto the disk. */
export async function receiveForm(pieces: AsyncIterable<Buffer>, contentType: string): Promise<ReceivedForm> {
  const boundary = /boundary="?([^";]+)/.exec(contentType)?.[1]
  if (!boundary) throw new Refusal(400, '无法解析表单内容')
  const form: ReceivedForm = {
    fields: Object.create(null),
    files: [],
    folder: await mkdtemp(join(tmpdir(), 'plotvane-upload-')),
  }
  try {
    await readParts(form, `\r\n--${boundary}`, createMarkReader(pieces))
    return form
  } catch (error) {
    await rm(form.folder, { recursive: true, force: true })
    throw error
  }
}

async function readParts(form: ReceivedForm, delimiter: string, until: ReturnType<typeof createMarkReader>) {
  await textOf(until(delimiter))
  while (!(await textOf(until('\r\n'))).startsWith('--')) {
    const head = await textOf(until('\r\n\r\n'))
    const field = parameterOf(head, 'name') ?? ''
    const name = parameterOf(head, 'filename')
    if (name === undefined) {
      const text = await textOf(until(delimiter))
      const earlier = form.fields[field]
      form.fields[field] = earlier === undefined ? text : [earlier, text].flat()
      continue
    }
    const path = join(await mkdtemp(join(form.folder, 'file-')), safeName(name))
    await pipeline(Readable.from(until(delimiter)), createWriteStream(path, { flags: 'wx', mode: 0o600 }))
    form.files.push({ field, name, path })
  }
}

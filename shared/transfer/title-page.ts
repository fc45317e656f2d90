// What a manuscript from the web has above its first chapter: the title, the author and where it was published.

/** With what stands around it, as in 短剧《逆袭》全80集. */
const TITLE = '[^《》，,。！？!?；;：:“”]{0,6}《[^《》]{1,40}》[^《》，,。！？!?；;：:“”]{0,12}'
const AUTHOR =
  '(?:作\\s*者|编\\s*剧|原\\s*著|author)(?:\\s*[：:／/]\\s*|\\s+)\\S{1,20}|(?:文|by)\\s*[：:／/]\\s*\\S{1,20}|\\S{1,20}\\s*著|(?:written|created|screenplay)\\s+by\\s+[^,;!?]{1,40}'
const SITE =
  '(?:首发|来源|出处|转自)\\s*[：:]\\s*\\S{1,40}|\\S{0,12}(?:文学城|中文网|小说网|文学网|读书网|阅读网|书城)(?:首发|出品)?|(?:https?://|www\\.)\\S{1,80}'
const STATE = '[（(【\\[](?:全[本集]|完[结本]|精校|校对)[^）)】\\]]{0,8}[）)】\\]]'

const LINE = new RegExp(`^(?:${TITLE})?\\s*(?:${STATE})?\\s*(?:${AUTHOR}|${SITE})?$`, 'i')
const AUTHOR_LINE = new RegExp(`^(?:${AUTHOR})$`, 'i')
const BARE_TITLE = /^[^，,。！？!?；;：:“”]{1,20}$|^[A-Z][\w ’'-]{1,60}$/
const LONGEST_LINE = 120

/** 逆袭 剧本 in 《逆袭》剧本.docx. */
function isNamedSo(fileName: string, line: string): boolean {
  const [name = '', title = ''] = [fileName, line].map((text) => text.replace(/[\s\p{P}]/gu, ''))
  return title.length > 1 && name.includes(title)
}

/** Whether the text is no more than that. A title without marks is known by the author's name below it, or by its file's. */
export function isTitlePage(text: string, fileName = ''): boolean {
  const lines = text.split(/(?<!\bby\s*)\n/i).flatMap((line) => line.trim() || [])
  return lines.every(
    (line, at) =>
      line.length <= LONGEST_LINE &&
      (LINE.test(line) ||
        // Converters set the title above and below the author.
        (at > 0 && line === lines[0]) ||
        (at === 0 && BARE_TITLE.test(line) && (AUTHOR_LINE.test(lines[1] ?? '') || isNamedSo(fileName, line)))),
  )
}

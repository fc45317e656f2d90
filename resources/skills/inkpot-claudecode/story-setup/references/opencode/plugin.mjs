// An OpenCode plugin for a writing project: no new prose without its outline, a quick check after each write, and a
// note of where the book stands when the conversation is compacted.
// This file is copied alone, so it imports nothing of the pack. Every export is called as a plugin: there is one.
import fs from 'node:fs'
import path from 'node:path'

const STORY_FILE = '正文.md'
const PROSE_FOLDER = '正文'
const IMPORTS_FOLDER = '拆文库'
const MIN_PROSE_CHARS = 500
const MAX_BOOK_DEPTH = 2
const MAX_NOTED_BOOKS = 3
const CLOSED_LINE = /[。.！？!?…⋯～~”’"'＂』」〞〟﹂﹄｣）)】][*_]{0,3}$/
const THE_END = /^[（(【—\s-]*(?:全[文书書]|正文)?[完终終][）)】—\s-]*$|^[（(【]?未完待[续續][）)】]?$/
const QUOTED = /[“‘「『〝﹁﹃｢"＂]|(?<![a-z])'/i

// ---- The project's folders

function projectRoot() {
  for (let folder = process.cwd(); ; folder = path.dirname(folder)) {
    if (fs.existsSync(path.join(folder, '.opencode'))) return folder
    if (folder === path.dirname(folder)) return process.cwd()
  }
}

/** @param {string} root @param {string} target */
const resolveTarget = (root, target) => path.resolve(root, target)

/** @param {string} root @param {string} target */
const shown = (root, target) => (path.relative(root, target) || target).replaceAll(path.sep, '/')

/** @param {string} target */
function statusOf(target) {
  try {
    return fs.statSync(target)
  } catch {
    return undefined
  }
}

/** @param {string} folder */
function namesIn(folder) {
  try {
    return fs.readdirSync(folder)
  } catch {
    return []
  }
}

/**
 * Without leading zeros.
 * @param {string} name
 */
const chapterNumber = (name) => /^第0*(\d+)章.*\.md$/.exec(name)?.[1]

/** @param {string} file */
const isChapter = (file) =>
  path.basename(path.dirname(file)) === PROSE_FOLDER && /^第.*章.*\.md$/.test(path.basename(file))

/**
 * The numbers of the chapters that have a detailed outline.
 * @param {string} book
 */
function outlinedChapters(book) {
  return new Set(namesIn(path.join(book, '大纲')).map((name) => /^细纲_第0*(\d+)章.*\.md$/.exec(name)?.[1]))
}

/** @param {string} book */
const lacksSectionOutline = (book) =>
  fs.existsSync(path.join(book, '设定.md')) && !fs.existsSync(path.join(book, '小节大纲.md'))

/**
 * The prose of such a book may come before its outlines.
 * @param {string} root
 * @param {string} book
 */
const isBeingImported = (root, book) => statusOf(path.join(root, IMPORTS_FOLDER, path.basename(book)))?.isDirectory()

// ---- The guard

/** @param {string} root @param {string} target */
function proseBlockReason(root, target) {
  if (fs.existsSync(target)) return undefined
  const name = path.basename(target)
  const folder = path.dirname(target)
  if (name === STORY_FILE) {
    if (isBeingImported(root, folder) || !lacksSectionOutline(folder)) return undefined
    return `⛔ 写正文被拦截：${shown(root, target)} 缺少同目录 小节大纲.md。先按 story-short-write 完成「小节大纲.md」再写正文。`
  }
  const book = path.dirname(folder)
  const number = isChapter(target) && chapterNumber(name)
  if (!number || isBeingImported(root, book) || outlinedChapters(book).has(number)) return undefined
  const outline = `${shown(root, path.join(book, '大纲'))}/细纲_第${number}章.md`
  return `⛔ 写正文被拦截：第 ${number} 章缺少细纲（${outline}）。先按 story-long-write 单章流程补建细纲再写正文。`
}

// ---- What a shell command writes to

const HERE_DOCUMENT = /(?<!<)<<-?[ \t]*(['"]?)([^\s'"<>;&|]+)\1([^\n]*)\n(?:[^\n]*\n)*?\t*\2(?=\n|$)/g
/** A comment, a redirection, what ends a command, or a word. */
const SHELL_TOKEN = /#[^\n]*|(\d*>[>|&]?|&>>?|<+)|([\n;&|()`])|((?:'[^']*'|"(?:[^"\\]|\\.)*"|\\.|[^\s<>;&|()`'"\\])+)/gs
/** What may stand before the program's name. */
const LEADING_WORD = /^(\w+=.*|-.*|export|sudo|env|command|exec|nohup|time|if|then|else|elif|while|do|[{!])$/s

/**
 * What stands in single quotes or behind a backslash is no variable.
 * @param {string} word
 * @param {NodeJS.ProcessEnv} variables
 */
function expanded(word, variables) {
  return word.replace(/'[^']*'|\\.|\$\{(\w+)\}|\$(\w+)/gs, (text, braced, bare) => variables[braced ?? bare] ?? text)
}

/** @param {string} word */
function unquoted(word) {
  return word.replace(
    /'([^']*)'|"((?:[^"\\]|\\.)*)"|\\(.)/gs,
    (_, single, double, escaped) => single ?? escaped ?? double.replace(/\\(["\\$`])/g, '$1'),
  )
}

/**
 * The files that `cp`, `mv` or `install` makes.
 * @param {string[]} args
 * @param {string} cwd
 */
function copyTargets(args, cwd) {
  const operands = []
  let folder
  const rest = args.values()
  for (const arg of rest) {
    if (arg === '-t' || arg === '--target-directory') folder = rest.next().value
    else if (arg.startsWith('--target-directory=')) folder = arg.slice(arg.indexOf('=') + 1)
    else if (!arg.startsWith('-')) operands.push(arg)
  }
  const target = folder ?? operands.pop()
  if (!target) return []
  const isFolder = folder || target.endsWith('/') || statusOf(path.resolve(cwd, target))?.isDirectory()
  return isFolder ? operands.map((source) => path.join(target, path.basename(source))) : [target]
}

/** @param {string[]} words @param {string} cwd @returns {string[]} */
function targetsOfProgram([program = '', ...args], cwd) {
  const name = path.basename(program)
  if (name === 'tee' || name === 'touch') return args.filter((arg) => !arg.startsWith('-'))
  if (name === 'cp' || name === 'mv' || name === 'install') return copyTargets(args, cwd)
  const scriptAt = /^(ba|z|da)?sh$/.test(name) ? args.findIndex((arg) => /^-[a-z]*c$/.test(arg)) + 1 : 0
  return scriptAt ? extractProseTargets(args[scriptAt] ?? '', cwd) : []
}

/**
 * The absolute paths that the commands of a line write to; a `cd` or a variable set among them is followed. Where a path
 * leads through a variable that nobody knows, nothing can be said of it.
 * @param {string} command
 * @param {string} root
 */
function extractProseTargets(command, root) {
  /** @type {string[]} */
  const targets = []
  const outerFolders = []
  const variables = { ...process.env }
  let cwd = root
  let words = []
  let redirection = ''
  const line = `${command.replace(HERE_DOCUMENT, '$3').replaceAll('\\\n', '').replaceAll('$(pwd)', '$PWD')}\n`
  for (const [, redirect, separator, written] of line.matchAll(SHELL_TOKEN)) {
    variables.PWD = cwd
    const word = written && expanded(written, variables)
    const [, variable, value = ''] = (!words.length && /^(\w+)=(.*)$/s.exec(word ?? '')) || []
    if (variable) variables[variable] = unquoted(value)
    if (word && redirection.includes('>')) targets.push(resolveTarget(cwd, unquoted(word)))
    else if (word && !redirection && (words.length || !LEADING_WORD.test(word))) words.push(unquoted(word))
    redirection = redirect ?? ''
    if (!separator) continue
    for (const target of targetsOfProgram(words, cwd)) targets.push(resolveTarget(cwd, target))
    if (words[0] === 'cd' && words[1]) cwd = resolveTarget(cwd, words[1])
    if (separator === '(') outerFolders.push(cwd)
    if (separator === ')') cwd = outerFolders.pop() ?? cwd
    words = []
  }
  return targets.filter((target) => !/\$[\w{(]/.test(target))
}

// ---- After a write

/** @param {string} file */
function titleTwin(file) {
  /** @param {string} name */
  const titleOf = (name) => /^第.*?章[\s_-]*(.*)\.md$/.exec(name)?.[1]
  const own = path.basename(file)
  return titleOf(own) && namesIn(path.dirname(file)).find((name) => name !== own && titleOf(name) === titleOf(own))
}

/** @param {string} text */
function proseFindings(text) {
  const body = text.replace(/^\uFEFF?---\r?\n[\p{L}\p{N}_-]+:.*?\n---/su, '')
  const lines = body
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !/^(#|-{3,}$)/.test(line))
  const length = lines.join('').replace(/\s/g, '').length
  const last = lines.findLast((line) => !THE_END.test(line)) ?? '。'
  const narration = lines.filter((line) => !QUOTED.test(line))
  const repeated = lines.find((line, at) => line.length >= 6 && line === lines[at - 1] && narration.includes(line))
  const placeholder =
    /\bTODO\b|待[补補]充|此[处處]省略|[占佔]位符/.exec(body) ??
    /作[为為] ?AI|我[无無]法[继繼][续續]|抱歉，我不能/.exec(narration.join('\n'))
  const pipelineWord = /[细細][纲綱]|小[节節]大[纲綱]|爽[点點]|章末[钩鉤]子|人[设設]卡/.exec(narration.join('\n'))
  return [
    !CLOSED_LINE.test(last) && `疑似截断：结尾停在「${last.slice(-24)}」，把这句话和这场戏写完。`,
    repeated && `整行复读：「${repeated.slice(0, 24)}」紧挨着出现了两次，删掉重复，并检查前后是否在原地打转。`,
    placeholder && `混入占位或拒绝语：「${placeholder[0]}」，把这一处写成真正的情节。`,
    pipelineWord && `工程词泄漏：「${pipelineWord[0]}」不该让读者看见，改成人物能感知的事。`,
    length < MIN_PROSE_CHARS && `篇幅只有 ${length} 字：若不是有意分段写入，请对照大纲补足。`,
  ]
}

/** @param {string} root @param {string} target */
function proseAfterWriteNote(root, target) {
  if (path.basename(target) !== STORY_FILE && !isChapter(target)) return ''
  const isSaved = fs.existsSync(target)
  const twin = titleTwin(target)
  const findings = [
    ...(isSaved ? proseFindings(fs.readFileSync(target, 'utf8')) : ['文件没有落盘：核对路径后重新写入。']),
    twin && `章名与「${twin}」重复：换一个点出本章事件的章名。`,
  ].filter(Boolean)
  return findings.length
    ? [`【正文自检】${shown(root, target)}`, ...findings.map((text) => `- ${text}`)].join('\n')
    : ''
}

// ---- Before a compaction

/** @param {string} folder @returns {string[]} */
function findBooks(folder, depth = 0) {
  const names = namesIn(folder)
  if (names.some((name) => [PROSE_FOLDER, STORY_FILE, '大纲', '设定.md'].includes(name))) return [folder]
  if (depth >= MAX_BOOK_DEPTH) return []
  return names
    .filter((name) => !name.startsWith('.') && name !== IMPORTS_FOLDER && name !== 'node_modules')
    .flatMap((name) => findBooks(path.join(folder, name), depth + 1))
}

/** @param {string} book */
function chaptersOf(book) {
  return namesIn(path.join(book, PROSE_FOLDER))
    .flatMap((name) => (chapterNumber(name) ? { name, number: Number(chapterNumber(name)) } : []))
    .sort((a, b) => a.number - b.number)
}

/** @param {string} book */
function lastWorkedOn(book) {
  const files = [
    book,
    path.join(book, STORY_FILE),
    ...chaptersOf(book).map(({ name }) => path.join(book, PROSE_FOLDER, name)),
  ]
  return Math.max(...files.map((file) => statusOf(file)?.mtimeMs ?? 0))
}

/** @param {string} book */
function progressOf(book) {
  const names = namesIn(book)
  if (!names.includes(PROSE_FOLDER) && !names.includes('大纲')) {
    const outline = lacksSectionOutline(book) ? '；缺少 小节大纲.md，先补齐再写' : ''
    return `短篇，${names.includes(STORY_FILE) ? '正文已开写' : '正文未开写'}${outline}。`
  }
  const chapters = chaptersOf(book)
  const last = chapters.at(-1)
  const next = (last?.number ?? 0) + 1
  const outlined = outlinedChapters(book)
  const missing = chapters.map(({ number }) => number).filter((number) => !outlined.has(String(number)))
  return [
    last ? `长篇，最新一章是 ${PROSE_FOLDER}/${last.name}` : '长篇，正文未开写',
    `第 ${next} 章${outlined.has(String(next)) ? '细纲已备好' : '缺少细纲，先补建再写'}`,
    ...(missing.length
      ? [`已写章节中有 ${missing.length} 章缺少细纲（最近：第 ${missing.slice(-5).join('、')} 章）`]
      : []),
  ]
    .join('；')
    .concat('。')
}

/** @param {string} root */
function preCompactOutput(root) {
  const books = findBooks(root)
    .map((book) => ({ book, at: lastWorkedOn(book) }))
    .sort((a, b) => b.at - a.at)
  if (!books.length) return ''
  return [
    '【写作进度，压缩后请保留】',
    ...books
      .slice(0, MAX_NOTED_BOOKS)
      .map(({ book }) => `- 《${path.basename(book)}》（${shown(root, book)}）：${progressOf(book)}`),
    '继续写之前，重读设定、下一段的大纲和已写正文的结尾；人名、伏笔与时间线以文件为准，不要凭摘要续写。',
  ].join('\n')
}

// ---- The hooks

/** @typedef {{ filePath?: unknown, command?: unknown }} ToolArguments */

/** @param {string} tool @param {ToolArguments} [args] */
function writtenFile(tool, args) {
  return (tool === 'write' || tool === 'edit') && typeof args?.filePath === 'string' ? args.filePath : ''
}

export const StoryGuard = async () => ({
  /** @param {unknown} _input @param {{ context: string[], prompt?: string }} output */
  async 'experimental.session.compacting'(_input, output) {
    const note = preCompactOutput(projectRoot())
    if (note) output.context = [...output.context, note]
  },

  /** @param {{ tool: string }} input @param {{ args?: ToolArguments }} output */
  async 'tool.execute.before'({ tool }, { args }) {
    const root = projectRoot()
    const file = writtenFile(tool, args)
    const command = tool === 'bash' && typeof args?.command === 'string' ? args.command : ''
    for (const target of file ? [resolveTarget(root, file)] : extractProseTargets(command, root)) {
      const reason = proseBlockReason(root, target)
      if (reason) throw new Error(`${reason}（此操作无法通过 Bash/命令行绕过。）`)
    }
  },

  /** @param {{ tool: string, args?: ToolArguments }} input @param {{ output?: unknown }} output */
  async 'tool.execute.after'(input, output) {
    try {
      const root = projectRoot()
      const file = writtenFile(input.tool, input.args)
      const note = file && proseAfterWriteNote(root, resolveTarget(root, file))
      if (note && typeof output.output === 'string') output.output += `\n\n${note}`
    } catch {
      // The write itself has succeeded, and must not look as if it had not.
    }
  },
})

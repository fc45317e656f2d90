// A start must not pay for subjects that the author has not opened.
import { readdirSync, readFileSync } from 'node:fs'
import { builtPath } from '@main/support/installation'
import { expect, test } from 'vitest'

test('the host starts without the libraries of its subjects', () => {
  const files = new Set(['main.js', ...readdirSync(builtPath('host')).filter((name) => /^services-.*\.js$/.test(name))])
  const packages = new Set<string>()
  for (const file of files) {
    const source = readFileSync(builtPath('host', file), 'utf8')
    for (const [, target = ''] of source.matchAll(/^import (?:[^"\n]* from )?"([^"]+)"/gm)) {
      if (target.startsWith('./')) files.add(target.slice(2))
      else if (!target.startsWith('node:')) packages.add(target)
    }
  }
  // The database, the skills' links, and two that are small: the mending of replies and the table of both scripts.
  const wanted = ['better-sqlite3', 'jsonrepair', 'markdown-it', 'opencc-js/dict/TSCharacters']
  expect([...packages].sort()).toEqual(wanted)
})

test('the first page comes without the editor, the graph and the Markdown renderer', () => {
  const scripts = readFileSync(builtPath('ui', 'index.html'), 'utf8').match(/assets\/[^"]+\.js/g) ?? []
  const source = scripts.map((script) => readFileSync(builtPath('ui', script), 'utf8')).join('')
  expect(scripts).not.toEqual([])
  expect(['ProseMirror', 'cytoscape', 'hljs-', 'linkify', 'ZodError'].filter((mark) => source.includes(mark))).toEqual(
    [],
  )
})

/*
 * Shows the backend's condition as a page and as a JSON download, and answers questions about an
 * external command-line tool. Both forms of the diagnostics come from describe, so they draw on
 * the same versions, state and errors; the page adds the titles of the open episode. The facts are
 * gathered anew for each request.
 */
import { existsSync } from 'node:fs'
import { escapeHtml } from '@shared/text/editor-html'
import type { Backend } from '../backend'
import { writeJson } from '../http/exchange'
import type { Route } from './route'

/** Versions, state and the last errors. None of it holds a token. */
function describe({ boards, diagnostics, session, settings }: Backend) {
  // Before a chapter is opened both are undefined, and JSON.stringify leaves them out of the
  // export.
  const { scope, mode } = session.opened ?? {}
  return {
    versions: { ...settings.versions, node: process.versions.node },
    state: { sessionId: settings.sessionId, scope, mode, boards: boards.chapterIds().length },
    errors: diagnostics.errors,
  }
}

function diagnosticsPage(backend: Backend): string {
  const { versions, state, errors } = describe(backend)
  const { opened } = backend.session
  const rows = [
    ['画布组件', versions.component],
    ['砚舟写作', versions.studio || '未知'],
    ['运行环境', `Node.js ${versions.node}`],
    ['当前剧集', opened ? `${opened.projectTitle} · ${opened.chapterTitle}` : '尚未打开'],
    ...(opened ? [['打开方式', opened.mode === 'readonly' ? '只读' : '可编辑']] : []),
    ['本项目画布', `${state.boards} 个`],
  ]
  // The names are literals from the list above, so only the values, which can carry the author's
  // titles, go through escapeHtml.
  const facts = rows.map(([name = '', value = '']) => `<dt>${name}</dt><dd>${escapeHtml(value)}</dd>`).join('')
  const list = errors.map(
    ({ at, during, message }) =>
      `<li><time>${new Date(at).toLocaleString('zh-CN')}</time><b>${escapeHtml(during)}</b><p>${escapeHtml(message)}</p></li>`,
  )
  // The empty data address as icon keeps the browser from asking for a favicon.
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>砚舟画布 · 系统诊断</title>
<link rel="icon" href="data:,"><link rel="stylesheet" href="/diagnostics.css">
<header><h1>系统诊断</h1><a href="/api/diagnostics/export" download="yanzhou-canvas-diagnostics.json">导出诊断信息</a></header>
<dl>${facts}</dl>
<h2>最近的错误</h2>${list.length ? `<ol>${list.join('')}</ol>` : '<p>没有错误记录。</p>'}</html>`
}

export const localToolRoutes: readonly Route[] = [
  {
    methods: ['GET'],
    path: '/diagnostics',
    handle: async (backend, { response }) => {
      response.setHeader('content-type', 'text/html; charset=utf-8')
      response.end(diagnosticsPage(backend))
    },
  },
  {
    methods: ['GET'],
    path: '/api/diagnostics/export',
    handle: async (backend, exchange) => {
      // Has to be set before writeJson, which sends the headers; writeHead merges this one with
      // its own.
      exchange.response.setHeader('content-disposition', 'attachment; filename="yanzhou-canvas-diagnostics.json"')
      writeJson(exchange, describe(backend))
    },
  },
  {
    methods: ['GET'],
    path: '/api/local-runtime/libtv-cli',
    handle: async ({ settings }, exchange) => {
      const { libtvExecutable } = settings
      // An empty setting means that there is no tool, and the disk is not asked.
      writeJson(exchange, { installed: libtvExecutable !== '' && existsSync(libtvExecutable), installing: false })
    },
  },
  {
    methods: ['POST'],
    path: '/api/local-runtime/libtv-cli/install',
    handle: async (_, exchange) => writeJson(exchange, { error: '简易画布不附带 LibTV 安装程序' }, 501),
  },
]

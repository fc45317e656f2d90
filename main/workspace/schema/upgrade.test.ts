import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { getWorkspaceDbPath } from '../paths'
import { openTestWorkspace } from '../testing'

const OLD_FILE = `
  CREATE TABLE projects (id TEXT PRIMARY KEY, title TEXT, genre TEXT, word_count TEXT, last_edited TEXT, cover TEXT);
  INSERT INTO projects (id) VALUES ('it''s');
  CREATE TABLE chapters (id TEXT PRIMARY KEY, title TEXT, content TEXT, humanize_source_content TEXT, sort_order INTEGER);
  INSERT INTO chapters VALUES ('c1', '一', '<p>改写</p>', '<p>作者原文</p>', 0), ('c2', '二', '<p>正文</p>', ' ', 1);
  CREATE TABLE characters (id TEXT PRIMARY KEY, project_id TEXT, name TEXT, role TEXT, description TEXT, avatar TEXT, tags_json TEXT);
  INSERT INTO characters (id, project_id) VALUES ('b', 'it''s'), ('x', 'other'), ('a', 'it''s');
  CREATE TABLE workflow_documents (id TEXT PRIMARY KEY, doc_key TEXT, title TEXT, content TEXT, updated_at TEXT, sort_order INTEGER);
  INSERT INTO workflow_documents (id, doc_key, content) VALUES ('w', 'findings', '旧的发现');
  CREATE TABLE prop_items (id TEXT PRIMARY KEY, name TEXT, character_id TEXT, prop_images_json TEXT);
  INSERT INTO prop_items (id, character_id) VALUES ('prop', 'a');
  CREATE TABLE chapter_parallel_documents (id, project_id, chapter_id, kind, title, content, skill_id, skill_name,
    skill_scope, model_key, source_chapter_content_hash, created_at, generated_at, updated_at,
    UNIQUE (project_id, chapter_id, skill_id));
  INSERT INTO chapter_parallel_documents VALUES ('d1', 'it''s', 'c1', '', '', '分镜', 'shot-list', '', '', '', '', '', '', '');
  CREATE TABLE knowledge_documents (id, project_id REFERENCES projects (id) ON DELETE CASCADE, title, source_type,
    source_label, content, summary, keywords_json, metadata_json, created_at, updated_at);
  INSERT INTO knowledge_documents VALUES ('k', 'it''s', '设定', 'canon-fact', '', '雾', '', '[]', '{}', '', ''),
    ('unowned', NULL, '摘录', 'reference-chunk', '', '灯', '', '[]', '{}', '', '');
  CREATE TABLE app_settings (id INTEGER PRIMARY KEY, theme, selected_project_id, provider, api_key, base_url,
    auto_save_interval, image_api_key, ai_profiles_json);
  INSERT INTO app_settings (id, api_key, image_api_key, ai_profiles_json)
    VALUES (1, 'sk-text', 'sk-image', '[{"id":"mine","apiKey":"sk-profile"}]')`

it('brings an old file up to date with everything in it', async () => {
  const dataDirectory = temporaryDirectory()
  openDatabase(getWorkspaceDbPath(dataDirectory)).exec(OLD_FILE).close()
  const { store, load, save, stored } = openTestWorkspace({ dataDirectory })
  const db = await store.ensureWorkspaceDb()
  expect(db.pragma('foreign_keys', { simple: true })).toBe(1)
  expect(db.pragma('foreign_key_list(knowledge_documents)')).toEqual([])
  expect(db.prepare('SELECT api_key, image_api_key, ai_profiles_json FROM app_settings').raw().all()).toEqual([
    ['', '', '[{"id":"mine","apiKey":""}]'],
  ])
  expect((await stored()).workspaces["it's"]).toMatchObject({
    chapters: [
      { content: '<p>作者原文</p>', humanizedContent: '<p>改写</p>' },
      { content: '<p>正文</p>', humanizedContent: '' },
    ],
    characters: [
      { id: 'b', sortOrder: 0 },
      { id: 'a', sortOrder: 1 },
    ],
    propItems: [{ characterIds: ['a'] }],
  })

  const page = await load()
  expect(Object.values(page.__chapterWordCounts ?? {})).toEqual([4, 2])
  page.workspaces["it's"]!.chapterParallelDocuments.push(aParallelDocument({ id: 'd2' }))
  await save(page)
  const after = await stored()
  expect(after.knowledgeDocuments).toMatchObject([{ content: '灯' }, { content: '雾' }])
  expect(after.workspaces["it's"]?.chapterParallelDocuments).toMatchObject([{ content: '分镜' }, { id: 'd2' }])
  expect(after.workspaces["it's"]?.outlineVolumes[0]?.workflowDocuments).toContainEqual(
    expect.objectContaining({ content: '旧的发现' }),
  )
})

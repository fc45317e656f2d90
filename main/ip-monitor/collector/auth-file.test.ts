import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import { createMemoryPartition } from '@desktop/memory/memory-partition'
import type { SiteCookie } from '@desktop/types'
import { temporaryDirectory } from '@main/support/testing'
import { expect, test } from 'vitest'
import { createIpSite } from '../site/site'
import { createAuthFile } from './auth-file'

const aCookie = (fields: Partial<SiteCookie> = {}): SiteCookie => ({
  name: 'sessionid',
  value: 'secret-value',
  domain: '.listing.example',
  path: '/',
  secure: true,
  httpOnly: true,
  sameSite: 'no_restriction',
  hostOnly: false,
  ...fields,
})

function setUp() {
  const root = temporaryDirectory()
  const partition = createMemoryPartition('site')
  const site = createIpSite(partition, 'https://www.listing.example')
  const credentials = createMemoryCredentials()
  const path = join(root, '.ip-monitor-auth-v1.enc')
  return { root, partition, site, credentials, path, authFile: createAuthFile(root, site, credentials) }
}

test('the login comes back as it was, and nothing else is kept', async () => {
  const { partition, authFile, path } = setUp()
  expect(await authFile.restore()).toBe(0)
  await expect(authFile.save()).rejects.toThrow('没有找到可复用的红果会话 Cookie')
  const login = [
    aCookie(),
    aCookie({ name: 'sid_tt', domain: 'www.listing.example', hostOnly: true, expirationDate: 4e9 }),
  ]
  partition.state.cookies = [...login, aCookie({ name: 'theme' }), aCookie({ domain: '.other.example' })]
  expect(await authFile.save()).toBe(2)
  expect(readFileSync(path, 'latin1')).not.toContain('secret-value')

  partition.state.cookies = []
  expect(await authFile.restore()).toBe(2)
  expect(partition.state.cookies).toEqual(login)
  await authFile.clear()
  expect(await authFile.restore()).toBe(0)
})

test('a file that is not wholly valid is refused whole', async () => {
  const { partition, authFile, credentials, path } = setUp()
  const files: Record<string, object> = {
    'too many': { version: 1, cookies: Array.from({ length: 25 }, () => aCookie()) },
    foreign: { version: 1, cookies: [aCookie(), aCookie({ domain: 'notlisting.example' })] },
    newer: { version: 2, cookies: [aCookie()] },
    empty: { version: 1, cookies: [] },
  }
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(path, Buffer.from(await credentials.encrypt(JSON.stringify(content)), 'base64'))
    await expect(authFile.restore(), name).rejects.toThrow('专用红果授权缓存无法验证；采集已停止')
  }
  writeFileSync(path, 'rubbish')
  await expect(authFile.restore()).rejects.toThrow('专用红果授权缓存无法验证；采集已停止')
  expect(partition.state.cookies).toEqual([])
})

test('a machine without a keyring stores no login, and reads none', async () => {
  const { root, partition, site, credentials, authFile, path } = setUp()
  partition.state.cookies = [aCookie()]
  await authFile.save()
  const before = readFileSync(path)
  const keyInFile = createAuthFile(root, site, { ...credentials, keyStorage: async () => 'key-file' })
  await expect(keyInFile.save()).rejects.toThrow('系统加密不可用，不能安全保存红果授权')
  await expect(keyInFile.restore()).rejects.toThrow('系统加密不可用，无法读取专用红果授权')
  expect(readFileSync(path)).toEqual(before)
})

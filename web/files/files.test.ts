/*
 * Checks how files come from the author's machine and go back to it: staging with its scopes and
 * its limit, the paths that may be saved, and the ways a chooser ends. No real chooser opens here.
 * The tests replace the input's click or the browser's activation state, and dispatch by hand the
 * events a browser would send.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { pickBrowserFiles } from './choose-files'
import { downloadBrowserDataUrl, isSafeDownloadPath, resolveExportDownloadPath } from './downloads'
import { createStagedBrowserFiles, MAX_STAGED_FILES } from './staged-files'

const aFile = (name = '长夜.txt') => new File(['雨'], name)

test('a chosen file is found by its path and by the name of the backend, under its own account and project only', () => {
  const files = createStagedBrowserFiles()
  const file = aFile()
  const path = files.stageBrowserFile(file, { epoch: 3, projectId: 'a' })
  files.aliasStagedBrowserFile('/backend/1.txt', file)
  // A path with the staging prefix is never taken as an alias; it is looked up by its id alone,
  // and no file has the id x.
  files.aliasStagedBrowserFile('web-file://x', file)
  const found = (place: string, epoch = 3, projectId?: string) =>
    files.getStagedBrowserFile(place, { epoch, projectId }) === file
  expect([found(path), found('/backend/1.txt'), found(path, 3, 'a')]).toEqual([true, true, true])
  // The epoch must be equal, but the project counts only when both sides name one, which is why
  // the lookups without a project succeeded above.
  expect([found(path, 4), found(path, 3, 'b'), found('web-file://x')]).toEqual([false, false, false])

  // Counts from 1 because one file is in already: 1 + 1999 fills the 2000 places. The next file
  // pushes out the oldest, and its alias with it.
  for (let count = 1; count < MAX_STAGED_FILES; count++) files.stageBrowserFile(aFile(), { epoch: 3 })
  expect(found(path)).toBe(true)
  files.stageBrowserFile(aFile(), { epoch: 3 })
  expect([found(path), found('/backend/1.txt')]).toEqual([false, false])
})

// The refused queries each break one rule: a key given twice, an unknown key, an empty projectId,
// or a v of 33 characters where 32 are the most.
test.each([
  ['/api/vq-web/exports?anything=1', true],
  ['/api/vq-web/exports/a/b', true],
  ['/api/vq-web/archives?projectId=a&format=binary', true],
  ['/api/vq-web/media/m1?projectId=a&v=0_-z', true],
  ['/m/picture.png', true],
  ['/api/vq-web/exports/%252e%252e/auth', false],
  ['/api/vq-web/exportsx', false],
  ['/api/vq-web/archives?projectId=a&projectId=b&format=binary', false],
  ['/api/vq-web/archives?projectId=a&format=binary&x=1', false],
  ['/api/vq-web/archives?projectId=&format=binary', false],
  [`/api/vq-web/media/m1?projectId=a&v=${'x'.repeat(33)}`, false],
  ['/api/vq-web/media/a/b?projectId=a', false],
  ['/m//x', false],
  ['//m/x', false],
  ['https://host/m/x', false],
  ['/m/\\x', false],
])('%s may be saved: %s', (path, isSafe) => {
  expect(isSafeDownloadPath(path)).toBe(isSafe)
})

test('an export is fetched from where the backend offers it, unless that is another place', () => {
  expect(resolveExportDownloadPath('images', { downloadUrl: ' /m/x ' })).toBe('/m/x')
  expect(resolveExportDownloadPath('images', { downloadUrl: 'https://host/x', exportId: 'a b' })).toBe(
    '/api/vq-web/exports?kind=images&exportId=a%20b',
  )
  expect(resolveExportDownloadPath('images', {})).toBe('')
  expect(downloadBrowserDataUrl('x', 'data:image/svg+xml;base64,AAAA')).toBe(false)
})

test('a chooser is closed when it says so, not when the author looks at the page in between', async () => {
  const opened: HTMLInputElement[] = []
  // Keeps the input for the test, since pickBrowserFiles does not hand it out.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    opened.push(this)
  })
  const closed = pickBrowserFiles()
  // Needs no await before it: the input is clicked before pickBrowserFiles returns.
  opened[0]?.dispatchEvent(new Event('cancel'))
  expect(await closed).toEqual({ canceled: true, files: [] })

  const picked = pickBrowserFiles({ accept: '.txt' })
  const file = aFile()
  window.dispatchEvent(new Event('focus'))
  // Gives a chooser that wrongly settles on focus the time to do so, while it still has no file.
  await new Promise((resolve) => setTimeout(resolve))
  Object.defineProperty(opened[1], 'files', { value: [file] })
  opened[1]?.dispatchEvent(new Event('change'))
  expect(await picked).toEqual({ canceled: false, files: [file] })
  expect(document.querySelector('input')).toBeNull()
})

test('a chooser that the browser will not open any more is no cancel, and nobody waits for it', async () => {
  // Only a plain false stops the chooser; where the browser has no userActivation, the click is
  // tried.
  vi.stubGlobal('navigator', { userActivation: { isActive: false } })
  onTestFinished(() => void vi.unstubAllGlobals())
  expect(await pickBrowserFiles()).toMatchObject({ canceled: false, error: '当前浏览器环境无法打开文件选择器' })
})

/** What a runtime needs to start and to reach the network. The host's other variables may be keys. */
const INHERITED = new Set(
  [
    ['PATH', 'PATHEXT', 'COMSPEC', 'SYSTEMROOT', 'SYSTEMDRIVE', 'WINDIR'],
    ['TEMP', 'TMP', 'TMPDIR'],
    ['HOME', 'HOMEDRIVE', 'HOMEPATH', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'PROGRAMDATA'],
    ['LANG', 'LANGUAGE', 'LC_ALL', 'LC_CTYPE', 'TZ'],
    ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'],
  ].flat(),
)

export function safeParentEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => INHERITED.has(name.toUpperCase())))
}

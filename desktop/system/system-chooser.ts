// The system's own choosers for a path. Values travel as arguments or environment, never inside a script's text.
import { execFile } from 'node:child_process'
import { basename, dirname } from 'node:path'

export interface PathQuestion {
  kind: 'save' | 'folder'
  title: string
  /** An absolute path. */
  suggestion: string
}

type Command = [program: string, ...args: string[]]

const WINDOWS_START = '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Add-Type -AssemblyName System.Windows.Forms;'
const WINDOWS_SHOWN = '$d.ShowDialog((New-Object Windows.Forms.Form -Property @{ TopMost = $true })) -eq "OK"'
const WINDOWS_SCRIPTS = {
  save: `${WINDOWS_START} $d = New-Object Windows.Forms.SaveFileDialog; $d.Title = $env:CHOOSER_TITLE;
    $d.InitialDirectory = Split-Path $env:CHOOSER_PATH; $d.FileName = Split-Path $env:CHOOSER_PATH -Leaf;
    if (${WINDOWS_SHOWN}) { $d.FileName }`,
  folder: `${WINDOWS_START} $d = New-Object Windows.Forms.FolderBrowserDialog; $d.Description = $env:CHOOSER_TITLE;
    $d.SelectedPath = $env:CHOOSER_PATH; if (${WINDOWS_SHOWN}) { $d.SelectedPath }`,
}
const MAC_SCRIPTS = {
  save: 'choose file name with prompt (item 1 of argv) default name (item 3 of argv) default location POSIX file (item 2 of argv)',
  folder: 'choose folder with prompt (item 1 of argv) default location POSIX file (item 2 of argv)',
}

function commandsFor({ kind, title, suggestion }: PathQuestion): Command[] {
  if (process.platform === 'win32') return [['powershell.exe', '-NoProfile', '-STA', '-Command', WINDOWS_SCRIPTS[kind]]]
  if (process.platform === 'darwin') {
    const place = kind === 'save' ? [dirname(suggestion), basename(suggestion)] : [suggestion]
    return [['osascript', '-e', `on run argv\nPOSIX path of (${MAC_SCRIPTS[kind]})\nend run`, '--', title, ...place]]
  }
  const mode = kind === 'save' ? ['--save', '--confirm-overwrite'] : ['--directory']
  return [
    ['zenity', '--file-selection', ...mode, `--title=${title}`, `--filename=${suggestion}`],
    ['kdialog', `--title=${title}`, kind === 'save' ? '--getsavefilename' : '--getexistingdirectory', suggestion],
  ]
}

/** `path` is absent when the user canceled; the whole answer is absent when the machine has no working chooser. */
export async function askSystemChooser(question: PathQuestion): Promise<{ path?: string } | undefined> {
  const env = { ...process.env, CHOOSER_TITLE: question.title, CHOOSER_PATH: question.suggestion }
  for (const [program, ...args] of commandsFor(question)) {
    const answer = await new Promise<{ path?: string } | undefined>((resolve) => {
      const chooser = execFile(program, args, { env, windowsHide: true }, (error, output) => {
        process.off('exit', dismiss)
        if (error) resolve(error.code === 1 ? {} : undefined)
        else resolve({ path: output.replace(/\r?\n$/, '') || undefined })
      })
      // It is a program of its own, and would stay on the screen after a quit.
      const dismiss = () => chooser.kill()
      process.once('exit', dismiss)
    })
    if (answer) return answer
  }
  return undefined
}

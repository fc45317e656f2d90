/** The one version of the agent that the studio knows how to run. */
export const VQ_CODEX_VERSION = '0.177.3'

/** What `--version` prints. */
export const CODEX_VERSION_LINE = `codex-cli ${VQ_CODEX_VERSION}`

export interface CodexRuntimeArtifact {
  platform: string
  arch: string
  packageVersion: string
  /** Inside the package. */
  executableRelativePath: string
  /** Where the archive lies in any registry of npm packages. */
  archivePath: string
  sha512Base64: string
}

function artifact(platform: string, arch: string, target: string, sha512Base64: string): CodexRuntimeArtifact {
  const packageVersion = `${VQ_CODEX_VERSION}-${platform}-${arch}`
  return {
    platform,
    arch,
    packageVersion,
    executableRelativePath: `vendor/${target}/bin/${platform === 'win32' ? 'codex.exe' : 'codex'}`,
    archivePath: `@openai/codex/-/codex-${packageVersion}.tgz`,
    sha512Base64,
  }
}

export const CODEX_RUNTIME_ARTIFACTS: readonly CodexRuntimeArtifact[] = [
  artifact(
    'linux',
    'x64',
    'x86_64-unknown-linux-musl',
    'l6avzBA53njl5CfebGNa2PN/sYb7QrNMgb598P9SRgpGmemNGVrt3IeW8Ov4ZCsZdMzkoZvl897mBzR+RjzRmg==',
  ),
  artifact(
    'linux',
    'arm64',
    'aarch64-unknown-linux-musl',
    'UKpOueFYuSQzb9g004tLHgrGbTTBSQ9NVU5AOLxI+urQkaXayKKrEUj5SJtnmdmm8ADSboSICNIT3EUplwoXPA==',
  ),
  artifact(
    'darwin',
    'x64',
    'x86_64-apple-darwin',
    'ofzyeHvPpOqMtcl0W1pz3SqaC4mPsHNUe+w5agMqPE+ru1exL+w3JWpvoyxUCo5X/koE7LwvvWW0zbJPtVSR+A==',
  ),
  artifact(
    'darwin',
    'arm64',
    'aarch64-apple-darwin',
    '/4rFPacshtHKmpRinmg62hWbwsz0B6Wyg9obRGdqMxrRzMMIGIgaqudqZ7mJQY2GbOa7dG251WDX8Lwq1zGEow==',
  ),
  artifact(
    'win32',
    'x64',
    'x86_64-pc-windows-msvc',
    'g/Z110M+NO7JN0xbQlGmR5WnTWIDSmzReURfSeJ6T7SW96DLQfvYF4GWL8Bh6asHrnAIlUYHugz44W9AFswIfg==',
  ),
  artifact(
    'win32',
    'arm64',
    'aarch64-pc-windows-msvc',
    '/0eb/Kjv35phOb7KxIETUL2rSA5loqpFgf232ZvYEcsa2z5uhT0A7UiuKmfmJyFrOMDqErzPgBCPT/u8yw4GJw==',
  ),
]

/** The agent for this system; nothing where none is published. */
export function findCodexRuntimeArtifact(
  platform: string,
  arch: string,
  artifacts = CODEX_RUNTIME_ARTIFACTS,
): CodexRuntimeArtifact | undefined {
  return artifacts.find((entry) => entry.platform === platform && entry.arch === arch)
}

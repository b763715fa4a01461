/*
 * Finds the executable by listing candidates in order of preference and taking the first that is a
 * file. What the instance names decides the list: a path stands alone, a command is looked for in
 * PATH, and the default command is tried in known install locations before PATH. If nothing is
 * found, the answer still has a path and a source, taken from a fallback.
 */
import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import { posix, win32 } from "node:path";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import type { RuntimeEnvironment } from "../../runtime/resolve-billing-source.ts";

export interface ExecutableResolution {
  /**
   * When nothing was found, this is the expanded path or the bare command name, so check found
   * before relying on it.
   */
  readonly executablePath: string;
  readonly found: boolean;
  /** How it was found. */
  readonly source: string;
  /** Each path once, up to the one that was found. */
  readonly searchedPaths: readonly string[];
}

export interface ExecutableSearch {
  readonly inheritedEnv?: RuntimeEnvironment | undefined;
  readonly platform?: NodeJS.Platform;
  fileExists?(path: string): boolean | Promise<boolean>;
}

interface Candidate {
  readonly path: string;
  readonly source: string;
}

interface Surroundings {
  readonly env: RuntimeEnvironment;
  readonly platform: NodeJS.Platform;
  readonly home: string;
}

const COMMAND = "codex";

/** Finds the program that the instance names, or else wherever its installers put it. */
export async function resolveCodexExecutable(
  { executablePath }: Pick<ProviderInstance, "executablePath">,
  search: ExecutableSearch = {},
): Promise<ExecutableResolution> {
  const { inheritedEnv: env = process.env, platform = process.platform, fileExists = isFile } = search;
  // An empty HOME counts as missing, as the operator is || and not ??.
  const home = env.HOME || process.env.HOME || homedir();
  const { candidates, fallback } = listCandidates(executablePath?.trim() || COMMAND, { env, platform, home });
  const searchedPaths = new Set<string>();
  for (const { path, source } of candidates) {
    // A folder may stand in PATH twice, or be an install location too: its file is checked once,
    // and the source listed first holds.
    if (searchedPaths.has(path)) continue;
    searchedPaths.add(path);
    if (!(await fileExists(path))) continue;
    return { executablePath: path, found: true, source, searchedPaths: [...searchedPaths] };
  }
  const { path, source } = fallback;
  return { executablePath: path, found: false, source, searchedPaths: [...searchedPaths] };
}

function listCandidates(
  configured: string,
  surroundings: Surroundings,
): { readonly candidates: readonly Candidate[]; readonly fallback: Candidate } {
  // A leading tilde or a slash of either kind, on any platform, makes this a path: "./codex" is
  // looked for in one place and never in PATH.
  if (/^~|[\\/]/.test(configured)) {
    const path = expandPath(configured, surroundings);
    const named = { path, source: "configured_path" };
    return { candidates: [named], fallback: named };
  }
  if (configured !== COMMAND) {
    const source = "configured_command";
    const candidates = searchPath(configured, source, surroundings);
    return { candidates, fallback: { path: configured, source } };
  }
  // Install locations lead: a copy in ~/.local/bin wins over another in the first folder of PATH.
  return {
    candidates: [...listInstallLocations(surroundings), ...searchPath(COMMAND, "path", surroundings)],
    fallback: { path: COMMAND, source: "unresolved" },
  };
}

function expandPath(path: string, { platform, home }: Surroundings): string {
  // With the home /home/a, both "~/bin/codex" and "bin/codex" become /home/a/bin/codex, and an
  // absolute path stays as it is. In "~bob/codex" the tilde isn't replaced, since neither a slash
  // nor the end follows it.
  return pathsOf(platform).resolve(home, path.replace(/^~(?=$|[\\/])/, home));
}

function searchPath(command: string, source: string, { env, platform }: Surroundings): Candidate[] {
  const { delimiter, resolve } = pathsOf(platform);
  // Windows may spell the name Path, and a plain copy of the environment tells the two apart.
  // Empty entries must go, or resolve would turn them into the working directory.
  const folders = (env.PATH ?? env.Path ?? "").split(delimiter).filter(Boolean);
  // Beside a script for Windows, installers put one of the same name for other shells, without an extension.
  const extensions = platform === "win32" ? [...(env.PATHEXT ?? "").split(";").filter(Boolean), ""] : [""];
  // Each folder is tried with all extensions before the next: ".EXE;.CMD" gives codex.EXE,
  // codex.CMD and codex in the first folder, then the same in the second.
  return folders.flatMap((folder) =>
    // The program works in another folder, where the same relative path could lead to somebody else's file.
    extensions.map((extension) => ({ path: resolve(folder, command + extension), source })),
  );
}

function listInstallLocations({ env, platform, home }: Surroundings): Candidate[] {
  if (platform === "win32") {
    const appData = env.APPDATA ?? win32.join(home, "AppData", "Roaming");
    return [
      { path: win32.join(appData, "npm", "codex.cmd"), source: "npm_global" },
      { path: win32.join(home, ".bun", "bin", "codex.exe"), source: "bun_global" },
    ];
  }
  const locations = [
    { path: posix.join(home, ".local/bin/codex"), source: "user_local_bin" },
    { path: posix.join(home, ".npm-global/bin/codex"), source: "npm_global" },
    { path: posix.join(home, ".bun/bin/codex"), source: "bun_global" },
    { path: posix.join(home, ".volta/bin/codex"), source: "volta" },
    { path: "/usr/local/bin/codex", source: "system_local_bin" },
  ];
  if (platform !== "darwin") return locations;
  const insideApplication = "Applications/Codex.app/Contents/Resources/codex";
  return [
    ...locations,
    { path: "/opt/homebrew/bin/codex", source: "homebrew" },
    { path: `/${insideApplication}`, source: "desktop_app" },
    { path: posix.join(home, insideApplication), source: "desktop_app" },
  ];
}

/**
 * Follows the platform that was asked for, which a caller may set to another than the one this
 * runs on.
 */
function pathsOf(platform: NodeJS.Platform) {
  return platform === "win32" ? win32 : posix;
}

/**
 * A folder of that name doesn't count, and whatever makes stat fail, such as a missing file or
 * denied access, reads as absent.
 */
async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isFile(),
    () => false,
  );
}

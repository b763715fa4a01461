/*
 * Turns the configured path of an assistant's home into a root that can be read, or into the
 * reason why there is none. "~" is expanded first, then the path must exist and be a folder, and
 * last its real location is looked up. Failures come back as a status with the expanded path, so a
 * caller can name the place that was tried.
 */
import { realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { messageOf } from "../../../../../libs/message-of.ts";
import { pathExists } from "../../../../../libs/path-exists.ts";
import type { LocalAiFamily } from "../local-ai-families.ts";
import type { LocalAiProfile } from "../local-ai-profile.ts";

/** The home of an assistant, found on this machine. */
export interface LocalAiManagedRoot {
  readonly pluginId: LocalAiProfile["pluginId"];
  /** As it was given, with the person's folder in place of "~". */
  readonly appHomePath: string;
  /** Where it really lies, if that could be found out. */
  readonly normalizedRoot: string;
  /**
   * When false, `normalizedRoot` is just `appHomePath` made absolute, with links in it not
   * followed.
   */
  readonly realpathResolved: boolean;
  readonly families: readonly LocalAiFamily[];
}

export type LocalAiRootResolution =
  | { readonly ok: true; readonly root: LocalAiManagedRoot }
  | {
      readonly ok: false;
      readonly status: "missing" | "not-directory" | "error";
      readonly appHomePath: string;
      readonly error?: string;
    };

export interface LocalAiRootProbe {
  exists(path: string): Promise<boolean>;
  stat(path: string): Promise<{ isDirectory(): boolean }>;
  realpath(path: string): Promise<string>;
}

const SYSTEM: LocalAiRootProbe = { exists: pathExists, stat, realpath };

export async function resolveLocalAiManagedRoot(
  { pluginId, containerFamilies: families }: LocalAiProfile,
  path: string,
  {
    fs = SYSTEM,
    homeDirectory = homedir(),
  }: { readonly fs?: LocalAiRootProbe; readonly homeDirectory?: string } = {},
): Promise<LocalAiRootResolution> {
  const appHomePath = expandTildePath(path, homeDirectory);
  try {
    // Asked before `stat`, which would throw for a missing path and turn "missing" into "error".
    if (!(await fs.exists(appHomePath))) return { ok: false, status: "missing", appHomePath };
    if (!(await fs.stat(appHomePath)).isDirectory()) {
      return { ok: false, status: "not-directory", appHomePath };
    }
  } catch (error) {
    return { ok: false, status: "error", appHomePath, error: messageOf(error) };
  }
  // A failure here does not cost the root: the folder is known to exist, so the given path stands
  // in.
  const realRoot = await fs.realpath(appHomePath).catch(() => undefined);
  const normalizedRoot = resolve(realRoot ?? appHomePath);
  const realpathResolved = realRoot !== undefined;
  return { ok: true, root: { pluginId, appHomePath, normalizedRoot, realpathResolved, families } };
}

export function expandTildePath(path: string, homeDirectory = homedir()): string {
  // Only a "~" that is a whole path part counts: "~/.codex" becomes ".codex" in the home folder,
  // while "~name/x" is left alone.
  return /^~(?=$|[\\/])/.test(path) ? join(homeDirectory, path.slice(1)) : path;
}

import { mkdir, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import { linkFile, replaceFile, toFolderName } from "../../launch/runtime-home-files.ts";
import type { RuntimeEnvironment } from "../../runtime/resolve-billing-source.ts";
import { renderCodexConfigFile } from "./codex-managed-config.ts";

export interface CodexRuntimeHome {
  readonly runtimeHomePath?: string | undefined;
  /** Empty: the program tells its maker where it works, and of the repository there. */
  readonly workspacePath?: string | undefined;
  /** The file with the user's own sign-in, where one was looked for. */
  readonly authSourcePath?: string;
  readonly authLinked: boolean;
}

/**
 * Gives the program a home of its own: with our settings in place of the user's, and with the user's sign-in where that
 * pays for the answers. Other programs may be using the same home.
 */
export async function prepareCodexRuntimeHome(
  instance: ProviderInstance,
  runtimeRootPath?: string,
  inheritedEnv: RuntimeEnvironment = process.env,
): Promise<CodexRuntimeHome> {
  if (!runtimeRootPath) return { runtimeHomePath: instance.runtimeHomePath, authLinked: false };
  const folderName = toFolderName(instance.id);
  const runtimeHomePath = join(runtimeRootPath, "codex", folderName);
  const workspacePath = join(runtimeRootPath, "workspaces", "codex", folderName);
  for (const path of [runtimeHomePath, workspacePath]) await mkdir(path, { recursive: true, mode: 0o700 });
  await replaceFile(join(runtimeHomePath, "config.toml"), (path) =>
    writeFile(path, renderCodexConfigFile(instance), { mode: 0o600 }),
  );

  const linkPath = join(runtimeHomePath, "auth.json");
  const authSourcePath = locateLogin(instance, inheritedEnv);
  if (instance.billingPreference !== "subscription" || !(await pathExists(authSourcePath))) {
    await rm(linkPath, { force: true });
    return { runtimeHomePath, workspacePath, authSourcePath, authLinked: false };
  }
  // The program renews the sign-in in place: only a link keeps the user's own copy valid.
  await replaceFile(linkPath, (path) => linkFile(authSourcePath, path));
  return { runtimeHomePath, workspacePath, authSourcePath, authLinked: true };
}

function locateLogin({ runtimeHomePath }: ProviderInstance, env: RuntimeEnvironment): string {
  const home = runtimeHomePath || env.CODEX_HOME || join(env.HOME || homedir(), ".codex");
  return resolve(home, "auth.json");
}

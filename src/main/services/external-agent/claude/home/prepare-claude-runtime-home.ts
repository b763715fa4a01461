import { mkdir, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import { linkFile, replaceFile, toFolderName } from "../../launch/runtime-home-files.ts";
import type { RuntimeEnvironment } from "../../runtime/resolve-billing-source.ts";
import {
  locateClaudeConfigFolder,
  locateClaudeLogin,
  selectClaudeSignIn,
} from "./detect-claude-local-auth.ts";

export interface ClaudeRuntimeHome {
  readonly runtimeHomePath?: string | undefined;
  readonly workspacePath?: string | undefined;
  /** The file with the user's own sign-in, where one was looked for. */
  readonly credentialsSourcePath?: string;
  readonly credentialsLinked: boolean;
  /** Whether the program finds the user's own configuration. */
  readonly ambientConfig: boolean;
  /** No turn may work in them. */
  readonly configDeniedRoots: readonly string[];
}

/** Gives the program a home of its own, with the user's sign-in where that pays for the answers, and an empty workspace. */
export async function prepareClaudeRuntimeHome(
  instance: ProviderInstance,
  runtimeRootPath?: string,
  platform: NodeJS.Platform = process.platform,
  inheritedEnv: RuntimeEnvironment = process.env,
): Promise<ClaudeRuntimeHome> {
  const usersConfig = {
    credentialsLinked: false,
    ambientConfig: true,
    configDeniedRoots: listConfigFolders(inheritedEnv),
  };
  if (!runtimeRootPath) {
    const { runtimeHomePath, workingDirectory: workspacePath } = instance;
    return {
      ...usersConfig,
      runtimeHomePath,
      workspacePath,
      ...(runtimeHomePath && { ambientConfig: false, configDeniedRoots: [] }),
    };
  }
  const folderName = toFolderName(instance.id);
  const workspacePath = await makePrivateFolder(join(runtimeRootPath, "workspaces", "claude", folderName));
  if (!canHavePrivateHome(instance, platform)) return { ...usersConfig, workspacePath };

  const runtimeHomePath = await makePrivateFolder(join(runtimeRootPath, "claude", folderName));
  const home = { runtimeHomePath, workspacePath, ambientConfig: false, configDeniedRoots: [] };
  const linkPath = join(runtimeHomePath, ".credentials.json");
  if (instance.billingPreference !== "subscription") {
    await rm(linkPath, { force: true });
    return { ...home, credentialsLinked: false };
  }
  const credentialsSourcePath = locateClaudeLogin(selectClaudeSignIn(instance, inheritedEnv));
  const credentialsLinked = await pathExists(credentialsSourcePath);
  if (credentialsLinked) await replaceFile(linkPath, (path) => linkFile(credentialsSourcePath, path));
  else await rm(linkPath, { force: true });
  return { ...home, credentialsSourcePath, credentialsLinked };
}

/** On macOS the sign-in is in the keychain, under a name that belongs to the user's own home. */
function canHavePrivateHome({ billingPreference }: ProviderInstance, platform: NodeJS.Platform): boolean {
  return platform !== "darwin" || billingPreference !== "subscription";
}

function listConfigFolders(env: RuntimeEnvironment): string[] {
  const usual = join(env.HOME || homedir(), ".claude");
  return [...new Set([locateClaudeConfigFolder(env), usual])];
}

async function makePrivateFolder(path: string): Promise<string> {
  await mkdir(path, { recursive: true, mode: 0o700 });
  return path;
}

/*
 * Finds out whether a Claude sign-in exists, by looking for a token variable, then the credentials
 * file, then the macOS keychain, and stopping at the first hit. The locating functions derive the
 * paths from the environment passed in, so selectClaudeSignIn can point them at another instance's
 * folder.
 */
import { execFile } from "node:child_process";
import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import type { RuntimeEnvironment } from "../../runtime/resolve-billing-source.ts";

export interface ClaudeLocalAuth {
  readonly hasLocalSubscriptionAuth: boolean;
  readonly accountLabel?: string;
}

const SIGNED_IN: ClaudeLocalAuth = { hasLocalSubscriptionAuth: true, accountLabel: "claude subscription" };
const SIGNED_OUT: ClaudeLocalAuth = { hasLocalSubscriptionAuth: false };
const KEYCHAIN_TIMEOUT_MS = 5000;

/** Whether the user has signed in to Claude on this computer. The sign-in itself isn't read. */
export async function detectClaudeLocalAuth(
  inheritedEnv: RuntimeEnvironment = process.env,
  platform: NodeJS.Platform = process.platform,
  keychainProbe: () => Promise<boolean> = isLoginInKeychain,
): Promise<ClaudeLocalAuth> {
  // An empty token counts as none, and the search goes on.
  if (inheritedEnv.CLAUDE_CODE_OAUTH_TOKEN) return SIGNED_IN;
  if (await isAccessible(locateClaudeLogin(inheritedEnv))) return SIGNED_IN;
  return platform === "darwin" && (await keychainProbe()) ? SIGNED_IN : SIGNED_OUT;
}

/** An instance can have a sign-in of its own, for whoever has several. */
export function selectClaudeSignIn(
  { runtimeHomePath }: Pick<ProviderInstance, "runtimeHomePath">,
  env: RuntimeEnvironment,
): RuntimeEnvironment {
  // Returns a copy, so the caller's environment stays as it was.
  return runtimeHomePath ? { ...env, CLAUDE_CONFIG_DIR: runtimeHomePath } : env;
}

export function locateClaudeLogin(env: RuntimeEnvironment): string {
  return join(locateClaudeConfigFolder(env), ".credentials.json");
}

export function locateClaudeConfigFolder(env: RuntimeEnvironment): string {
  // An empty variable falls through like a missing one. With HOME "/home/a" and no override this
  // gives "/home/a/.claude".
  return resolve(env.CLAUDE_CONFIG_DIR || join(env.HOME || homedir(), ".claude"));
}

async function isAccessible(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

async function isLoginInKeychain(): Promise<boolean> {
  // Asks for the entry without the flag that prints its password. A missing entry, a timeout or a
  // failed start all count as not signed in.
  const query = ["find-generic-password", "-s", "Claude Code-credentials"];
  return promisify(execFile)("/usr/bin/security", query, { timeout: KEYCHAIN_TIMEOUT_MS }).then(
    () => true,
    () => false,
  );
}

import { devNull } from "node:os";
import { dirname } from "node:path";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { sanitizeRuntimeEnvironment } from "../../launch/sanitize-runtime-environment.ts";
import type { RuntimeEnvironment } from "../../runtime/resolve-billing-source.ts";
import { stripClaudeApiAuthEnv } from "./claude-managed-query.ts";
import { type ClaudeRuntimeHome, prepareClaudeRuntimeHome } from "./prepare-claude-runtime-home.ts";

export interface ClaudeRuntimeOptions {
  /** Below it each instance has a home and a workspace of its own. Without it, the instance's own are used. */
  readonly embeddedRuntimeRootPath?: string | undefined;
  /** The application's own unless another one is given. */
  readonly inheritedEnv?: RuntimeEnvironment | undefined;
  readonly platform?: NodeJS.Platform | undefined;
}

export interface ClaudeLaunch {
  /** With the home and the workspace that the program will have. */
  readonly instance: ProviderInstance;
  readonly env: Readonly<Record<string, string>>;
  readonly fingerprintMaterial: Readonly<Record<string, string>>;
  readonly configDeniedRoots: readonly string[];
}

export async function prepareClaudeLaunch(
  configured: ProviderInstance,
  { embeddedRuntimeRootPath, inheritedEnv = process.env, platform }: ClaudeRuntimeOptions,
): Promise<ClaudeLaunch> {
  const home = await prepareClaudeRuntimeHome(configured, embeddedRuntimeRootPath, platform, inheritedEnv);
  const instance = {
    ...configured,
    runtimeHomePath: home.runtimeHomePath ?? configured.runtimeHomePath,
    workingDirectory: home.workspacePath ?? configured.workingDirectory,
  };
  const { env, fingerprintMaterial } = sanitizeRuntimeEnvironment(instance, { inheritedEnv });
  return {
    instance,
    fingerprintMaterial,
    configDeniedRoots: home.configDeniedRoots,
    env: {
      ...passOnSignIn(configured, home, inheritedEnv),
      ...keepToItself(),
      ...stripClaudeApiAuthEnv(env),
    },
  };
}

function keepToItself(): Record<string, string> {
  return {
    // Among it are reports of use, and a title for each turn that the subscription would pay for.
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    // What is too long for the model is cut off instead of being written to a file.
    ENABLE_MCP_LARGE_OUTPUT_FILES: "0",
    // There it would note for good what tools have complained about. No folder can be made below this.
    XDG_CACHE_HOME: devNull,
  };
}

function passOnSignIn(
  { billingPreference }: ProviderInstance,
  { credentialsLinked, credentialsSourcePath }: ClaudeRuntimeHome,
  { CLAUDE_CODE_OAUTH_TOKEN }: RuntimeEnvironment,
): Record<string, string> {
  if (billingPreference !== "subscription") return {};
  return {
    ...(CLAUDE_CODE_OAUTH_TOKEN && { CLAUDE_CODE_OAUTH_TOKEN }),
    // A sign-in that is renewed replaces the link, and the user's own copy would no longer be valid.
    ...(credentialsLinked &&
      credentialsSourcePath && { CLAUDE_SECURESTORAGE_CONFIG_DIR: dirname(credentialsSourcePath) }),
  };
}

import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import {
  type SanitizedLaunch,
  sanitizeRuntimeEnvironment,
} from "../../launch/sanitize-runtime-environment.ts";
import type { RuntimeEnvironment } from "../../runtime/resolve-billing-source.ts";
import { CodexAppServerClient } from "../client/codex-app-server-client.ts";
import type { ProcessAdapter } from "../client/process-adapter.ts";
import { CODEX_APP_SERVER_ARGS } from "./codex-managed-config.ts";
import { prepareCodexRuntimeHome } from "./prepare-codex-runtime-home.ts";

export interface CodexRuntimeOptions {
  /** Below it each instance has a home of its own. Without it, the instance's own is used as it is. */
  readonly embeddedRuntimeRootPath?: string | undefined;
  readonly processAdapter?: ProcessAdapter | undefined;
  /** The application's own unless another one is given. */
  readonly inheritedEnv?: RuntimeEnvironment | undefined;
}

export interface CodexLaunch extends SanitizedLaunch {
  /** With the home and the workspace that the program will have. */
  readonly instance: ProviderInstance;
}

export async function prepareCodexLaunch(
  configured: ProviderInstance,
  { embeddedRuntimeRootPath, inheritedEnv }: CodexRuntimeOptions,
): Promise<CodexLaunch> {
  const { runtimeHomePath, workspacePath } = await prepareCodexRuntimeHome(
    configured,
    embeddedRuntimeRootPath,
    inheritedEnv,
  );
  const workingDirectory = configured.workingDirectory ?? workspacePath;
  const instance = { ...configured, runtimeHomePath, workingDirectory };
  return { instance, ...sanitizeRuntimeEnvironment(instance, { inheritedEnv }) };
}

const SHORT_TASK_TIMEOUT_MS = 15_000;

/** Starts the program for as long as the questions take. */
export async function askCodex<Answer>(
  executablePath: string,
  { instance, env }: CodexLaunch,
  processAdapter: ProcessAdapter | undefined,
  ask: (client: CodexAppServerClient) => Promise<Answer>,
): Promise<Answer> {
  const client = new CodexAppServerClient({
    executablePath,
    env,
    processAdapter,
    cwd: instance.workingDirectory,
    appServerArgs: CODEX_APP_SERVER_ARGS,
    requestTimeoutMs: SHORT_TASK_TIMEOUT_MS,
  });
  try {
    client.start();
    return await ask(client);
  } finally {
    client.stop();
  }
}

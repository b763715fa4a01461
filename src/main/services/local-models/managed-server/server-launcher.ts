import { messageOf } from "../../../libs/message-of.ts";
import { buildLlamaServerArgs } from "./build-llama-server-args.ts";
import type {
  ManagedRuntimeAuth,
  ManagedRuntimeSecurityPolicy,
} from "./create-managed-runtime-security-policy.ts";
import { LAUNCH_STEPS, type LaunchSteps } from "./launch-steps.ts";
import { listHiddenTexts } from "./list-hidden-texts.ts";
import type { FailureFields } from "./managed-runtime-journal.ts";
import type { ManagedRuntimeLaunchInput } from "./managed-runtime-launch-input.ts";
import { hasEnded, type ManagedRuntimeProcessHandle } from "./managed-runtime-process-handle.ts";
import type { Replacements } from "./replace-hidden-texts.ts";
import type { SidecarProcess } from "./spawn-sidecar-process.ts";

export type StartProblem = Pick<FailureFields, "reason" | "message" | "cause" | "exitCode" | "signal">;

export interface LaunchedServer {
  readonly child: SidecarProcess;
  readonly securityPolicy: ManagedRuntimeSecurityPolicy;
  readonly hiddenTexts: Replacements;
}

const ABORTED = { reason: "readiness-aborted", message: "Managed runtime readiness was aborted." };

/** Brings one server from its description to its first answer. */
export class ServerLauncher {
  readonly #steps: LaunchSteps;
  readonly #signal: AbortSignal;

  constructor(ownSteps: Partial<LaunchSteps>, signal: AbortSignal) {
    this.#steps = { ...LAUNCH_STEPS, ...ownSteps };
    this.#signal = signal;
  }

  /** The process reports its first events right after `follow`. */
  async launch<Handle>(
    { artifact, verification, policy }: ManagedRuntimeLaunchInput,
    follow: (server: LaunchedServer) => Handle,
  ): Promise<{ readonly handle: Handle } | StartProblem> {
    if (!verification.ok) {
      const message = `The program of the managed llama-server could not be verified: ${verification.reason}`;
      return { reason: "artifact-not-verified", message };
    }
    const reserved = await this.#steps.reservePort();
    if (!reserved.ok) return reserved;
    const { reservation } = reserved;
    const { supportedFlags } = artifact;
    const secured = this.#steps.createSecurityPolicy({ baseUrl: reservation.baseUrl, supportedFlags });
    await reservation.release();
    if (!secured.ok) return secured;
    if (this.#signal.aborted) return ABORTED;
    const { auth } = secured.policy;
    const args = buildLlamaServerArgs({ ...policy, serverHost: reservation.host }, reservation);
    const program = { executablePath: verification.executablePath, args, environment: secretsFor(auth) };
    let child: SidecarProcess;
    try {
      child = this.#steps.processAdapter.spawn(program);
    } catch (error) {
      const message = "The process of the managed llama-server could not be started.";
      return { reason: "process-spawn-failed", message, cause: messageOf(error) };
    }
    const hiddenTexts = listHiddenTexts(args, auth, policy.modelPath);
    return { handle: follow({ child, securityPolicy: secured.policy, hiddenTexts }) };
  }

  /** Waits until the server serves its model. Answers what came between. */
  async findStartProblem(server: ManagedRuntimeProcessHandle): Promise<StartProblem | undefined> {
    const end = Promise.race([server.exitPromise, server.closePromise]).then(({ code, signal }) => ({
      reason: "process-exited-during-startup",
      message: "Managed llama-server exited before it was ready.",
      exitCode: code,
      signal,
    }));
    const error = server.errorPromise.then(({ message }) => ({
      reason: "process-error-during-startup",
      message: `Managed llama-server emitted a process error before it was ready: ${message}`,
      cause: message,
    }));
    const problem = await Promise.race([this.#probe(server), error, end]);
    if (this.#signal.aborted) return ABORTED;
    // Whoever else has taken the port could have answered.
    return problem ?? (hasEnded(server) ? end : undefined);
  }

  async #probe({
    baseUrl,
    securityPolicy,
    input,
  }: ManagedRuntimeProcessHandle): Promise<StartProblem | undefined> {
    const { readinessTimeoutMs = Number.POSITIVE_INFINITY, policy } = input;
    try {
      const result = await this.#steps.readinessProbe({
        baseUrl,
        auth: securityPolicy.auth,
        expectedModelId: policy.selectedModelId,
        timeoutMs: Math.min(readinessTimeoutMs, policy.modelLoadTimeoutMs),
        signal: this.#signal,
      });
      return result.ok ? undefined : result;
    } catch (error) {
      return { reason: "readiness-failed", message: messageOf(error) };
    }
  }
}

// Every user of this computer can read arguments. Without a key, the server must not take one from our surroundings.
function secretsFor(auth: ManagedRuntimeAuth): NodeJS.ProcessEnv {
  return { LLAMA_API_KEY: auth.mode === "bearer-token" ? auth.apiKey : undefined };
}

import type {
  ExternalRuntimeStatus,
  RuntimeDiagnostic,
} from "../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../shared/external-agent/provider-instance.ts";
import { MAKERS } from "./makers.ts";

/** What keeps an assistant outside from answering, and what the person can do about it. */
export interface Obstacle {
  readonly text: string;
  /** What to type into a terminal. */
  readonly command?: string;
  /** Where to get the program. */
  readonly page?: string;
}

type Named = Pick<ProviderInstance, "displayName" | "providerKind">;

/** By what the person should do, as the main part names it. */
const OBSTACLES: Readonly<Record<string, (assistant: Named) => Obstacle>> = {
  install_codex_cli: describeMissing,
  install_claude_cli: describeMissing,
  run_codex_login: describeSignIn,
  run_claude_login: describeSignIn,
  choose_subscription_or_api_billed: ({ displayName }) => ({
    text: `${displayName} is signed in to a subscription, and there is a key as well. Choose which of them pays.`,
  }),
  refresh_claude_subscription_policy_source: ({ providerKind }) => ({
    text: `Kestrune no longer knows whether ${MAKERS[providerKind].name} allows its subscription to be used here. A newer version of Kestrune will know.`,
  }),
  wait_for_policy_approval: ({ providerKind }) => ({
    text: `${MAKERS[providerKind].name} doesn’t allow its subscription to be used here.`,
  }),
  enable_platform_process_confinement: ({ displayName }) => ({
    text: `On this computer, nothing would keep ${displayName} from your other files. Kestrune starts it only when your subscription pays.`,
  }),
  update_external_runtime_configuration: ({ displayName }) => ({
    text: `Kestrune can’t switch off all that ${displayName} could do besides answering, so it doesn’t start it.`,
  }),
  enable_runtime_instance: ({ displayName }) => ({ text: `${displayName} is switched off.` }),
};

function describeMissing({ displayName, providerKind }: Named): Obstacle {
  return {
    text: `${displayName} was not found on this computer. Install it, or say where it is.`,
    page: MAKERS[providerKind].page,
  };
}

function describeSignIn({ displayName, providerKind }: Named): Obstacle {
  const { signIn: command, page } = MAKERS[providerKind];
  return {
    text: `You are not signed in to ${displayName}. Enter this in a terminal, then check again:`,
    // Kestrune brings what speaks with Claude, and can't tell whether the program for the terminal is there.
    command,
    ...(providerKind === "claude" && { page }),
  };
}

/** Nothing for an assistant that can answer, be it after a question. */
export function findObstacle(
  instance: ProviderInstance,
  { runtimeState, diagnostic, launchEligibility }: ExternalRuntimeStatus,
): Obstacle | undefined {
  if (runtimeState === "ready" && launchEligibility?.state !== "blocked") return undefined;
  if (runtimeState === "not_installed") return describeMissing(instance);
  if (runtimeState === "needs_auth") return describeSignIn(instance);
  return explainDiagnostic(instance, launchEligibility?.diagnostic ?? diagnostic);
}

function explainDiagnostic(
  instance: Named,
  { nextAction = "", detail }: Partial<RuntimeDiagnostic> = {},
): Obstacle {
  const known = Object.hasOwn(OBSTACLES, nextAction) ? OBSTACLES[nextAction] : undefined;
  if (known) return known(instance);
  return { text: [`${instance.displayName} doesn’t answer as it should.`, detail].filter(Boolean).join(" ") };
}

import { CodexRuntimeAdapter, type CodexRuntimeAdapterOptions } from "../codex/codex-runtime-adapter.ts";
import { checkCodexManagedControls } from "../codex/home/check-codex-managed-controls.ts";
import type { ProviderControls } from "../launch/managed-runtime-preflight.ts";
import { ExternalRuntimeAdapterRegistry } from "../runtime/external-runtime-adapter-registry.ts";

export type RuntimeProgramOptions = Pick<
  CodexRuntimeAdapterOptions,
  "embeddedRuntimeRootPath" | "secretStore"
>;

/** Everything that speaks with the makers' programs. */
export interface RuntimePrograms {
  readonly adapters: ExternalRuntimeAdapterRegistry;
  readonly controls: ProviderControls;
}

export function createRuntimePrograms(options: RuntimeProgramOptions): RuntimePrograms {
  const adapters = new ExternalRuntimeAdapterRegistry();
  adapters.register(new CodexRuntimeAdapter(options));
  return { adapters, controls: { codex: checkCodexManagedControls, claude: () => ({}) } };
}

/*
 * Builds the pair of things the external agent needs to talk to Codex and Claude: a registry
 * holding one adapter for each, both made from the same options, and a table with the
 * managed-controls check for each. Nothing is kept between calls.
 */
import { ClaudeRuntimeAdapter } from "../claude/claude-runtime-adapter.ts";
import { checkClaudeManagedControls } from "../claude/home/check-claude-managed-controls.ts";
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
  // The registry refuses a second adapter of the same provider kind, so each kind is registered
  // once here. Whoever calls twice gets separate adapters.
  adapters.register(new CodexRuntimeAdapter(options));
  adapters.register(new ClaudeRuntimeAdapter(options));
  return { adapters, controls: { codex: checkCodexManagedControls, claude: checkClaudeManagedControls } };
}

import { z } from "zod";
import type { AgentConfiguration } from "./agent-configuration.ts";
import { type AgentRow, parseColumn } from "./agent-row.ts";
import { refreshInstructions } from "./default-system-prompt.ts";

interface OutdatedSetting {
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
  readonly update: Partial<AgentRow>;
}

/** Tools of their own once; the default agent has the actions that do their work now anyway. */
const REPLACED_TOOL_IDS: ReadonlySet<string> = new Set(["block-details", "block-hierarchy", "refine-search"]);

/** What the application maintains of the default agent. Whatever the user chose stays, the model above all. */
export function findOutdatedSettings(stored: AgentRow, { model }: AgentConfiguration): OutdatedSetting[] {
  const outdated: OutdatedSetting[] = [];
  const instructions = refreshInstructions(stored.instructions ?? "");
  if (instructions !== (stored.instructions ?? "")) {
    const message = "Refreshing system default agent knowledge access guidance";
    outdated.push({ message, update: { instructions } });
  }
  // Every agent without a model of its own works with this one.
  if (!stored.model) {
    const message = "Refreshing system default agent model";
    outdated.push({ message, details: { fromModel: stored.model, toModel: model }, update: { model } });
  }
  const toolIds = parseColumn(stored, "tool_ids", z.array(z.string())) ?? [];
  const current = toolIds.filter((id) => !REPLACED_TOOL_IDS.has(id));
  if (current.length < toolIds.length) {
    const message = "Refreshing system default agent migrated tool ids";
    outdated.push({ message, update: { tool_ids: current.length > 0 ? JSON.stringify(current) : null } });
  }
  return outdated;
}

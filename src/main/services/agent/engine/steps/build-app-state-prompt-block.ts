import type { AppStateSnapshot } from "../../../../../../shared/agent/app-state-snapshot.ts";
import { escapeVaultTexts } from "../../../vault-query/tool-results/escape-vault-texts.ts";

/** Tells the model what the user has before them. */
export function buildAppStatePromptBlock({
  appState,
}: {
  readonly appState?: AppStateSnapshot | undefined;
}): string {
  if (!appState) return "";
  const { scope, routeName, activeThreadId, selectedBlockIds, filterSummary } = appState;
  // They may have gone on to another one while the answer is written.
  const activeThread =
    activeThreadId && `${activeThreadId} (what the user looks at, not always this conversation)`;
  const facts = [
    ["Scope", scope],
    ["Route", routeName],
    ["Active thread", activeThread],
    ["Selected block ids", selectedBlockIds.join(", ")],
    ["Filter", filterSummary],
  ] as const;
  const known = facts.filter(([name, value]) => name === "Scope" || value);
  return [
    "",
    "## Current application state",
    "",
    ...known.map(([name, value]) => `${name}: ${toLine(value)}`),
  ].join("\n");
}

// Filters and routes are named by what the vault has.
function toLine(value = ""): string {
  return escapeVaultTexts(value.replace(/\s+/g, " "));
}

/*
 * Settles what of a Claude Code artifact is stored, what it is called and which root properties it
 * gets. The action of the classification steers the first two: "summarize" reduces settings to a
 * summary built with the allowlist and takes no name from them, while any other action passes the
 * text on whole and looks for a name in its fields. The root properties are left to the shared
 * extractor, whatever the action.
 */
import { parseRecord } from "../../../../../../shared/values.ts";
import {
  extractLocalAiRootProperties,
  firstNonEmptyString,
  type LocalAiRootProperties,
} from "../local-ai/blocks/artifact-properties.ts";
import type { LocalAiArtifactClassification } from "../local-ai/policy/classify-artifact.ts";
import {
  flattenJsonEntries,
  formatSummaryValue,
  renderFieldSummary,
  type SensitiveCallback,
  summarizeAllowlistedFields,
} from "../local-ai/policy/summarize-allowlisted-fields.ts";

const TITLE = "Settings summary";

/**
 * Settings that say how somebody works, and can hold nothing private. The commands that are allowed are none: they can
 * name passwords.
 */
export const CLAUDE_SETTINGS_ALLOWLIST: ReadonlySet<string> = new Set([
  "model",
  "theme",
  "outputStyle",
  "language",
  "editorMode",
  "effortLevel",
  "version",
  "installMethod",
  "includeCoAuthoredBy",
  "alwaysThinkingEnabled",
  "verbose",
  "autoUpdates",
  "autoUpdatesChannel",
  "cleanupPeriodDays",
  "spinnerTipsEnabled",
  "preferredNotifChannel",
  "enableAllProjectMcpServers",
  "permissions.defaultMode",
]);

/** What of Claude Code's settings may be stored. */
export function summarizeClaudeSettings(text: string, onSensitive?: SensitiveCallback): string {
  let settings: unknown;
  try {
    settings = JSON.parse(text);
  } catch {
    // Nothing of the unreadable text is repeated, and onSensitive isn't called on this path.
    return `${TITLE}\nUnable to parse settings JSON`;
  }
  // The allowlist names nested settings by dotted paths, such as "permissions.defaultMode", so the
  // settings are flattened before they are matched.
  const summary = summarizeAllowlistedFields(
    flattenJsonEntries(settings),
    CLAUDE_SETTINGS_ALLOWLIST,
    formatSummaryValue,
  );
  onSensitive?.(summary.sensitive);
  return renderFieldSummary(TITLE, summary);
}

export function projectClaudeCodeArtifactContent(
  { action }: LocalAiArtifactClassification,
  text: string,
  onSensitive?: SensitiveCallback,
): string {
  return action === "summarize" ? summarizeClaudeSettings(text, onSensitive) : text;
}

export function resolveClaudeCodeArtifactName(
  { action }: LocalAiArtifactClassification,
  _relativePath: string,
  text: string,
): string | undefined {
  // Text that is no record leaves fields empty, too, and so gives no name. Otherwise display_name
  // goes before name.
  const fields = action === "summarize" ? undefined : parseRecord(text);
  return firstNonEmptyString(fields?.display_name, fields?.name);
}

export function extractClaudeCodeArtifactRootProperties(
  classification: LocalAiArtifactClassification,
  primaryRelativePath: string,
  primaryText: string,
): LocalAiRootProperties {
  return extractLocalAiRootProperties({
    classification,
    primaryRelativePath,
    primaryText,
    parseNonMarkdownFields: (text) => parseRecord(text) ?? {},
  });
}

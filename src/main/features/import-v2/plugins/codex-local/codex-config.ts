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
  type LocalAiSettingEntry,
  renderFieldSummary,
  type SensitiveCallback,
  summarizeAllowlistedFields,
} from "../local-ai/policy/summarize-allowlisted-fields.ts";

/** Settings that say how somebody works, and can hold nothing private. */
export const CODEX_CONFIG_ALLOWLIST: ReadonlySet<string> = new Set([
  "model",
  "model_provider",
  "model_reasoning_effort",
  "model_reasoning_summary",
  "model_verbosity",
  "review_model",
  "personality",
  "service_tier",
  "approval_policy",
  "sandbox_mode",
  "web_search",
  "file_opener",
  "hide_agent_reasoning",
  "show_raw_agent_reasoning",
  "check_for_update_on_startup",
  "disable_response_storage",
  "theme",
  "trust_level",
  "network_access",
  "version",
]);
export const CODEX_VERSION_ALLOWLIST: ReadonlySet<string> = new Set([
  "version",
  "latest_version",
  "dismissed_version",
]);

const ASSIGNMENT = /^([\w.-]+)\s*=\s*(.+)$/;

/** What of Codex's settings may be stored. */
export function summarizeCodexConfig(
  { normalizedRelativePath }: Pick<LocalAiArtifactClassification, "normalizedRelativePath">,
  text: string,
  onSensitive?: SensitiveCallback,
): string {
  const isVersion = normalizedRelativePath.toLowerCase() === "version.json";
  const summary = summarizeAllowlistedFields(
    parseCodexSummaryEntries(text),
    isVersion ? CODEX_VERSION_ALLOWLIST : CODEX_CONFIG_ALLOWLIST,
    formatSummaryValue,
  );
  onSensitive?.(summary.sensitive);
  return renderFieldSummary("Config summary", summary);
}

/** The settings of a JSON or TOML text, in their order. */
export function parseCodexSummaryEntries(text: string): readonly LocalAiSettingEntry[] {
  const fields = text.trimStart().startsWith("{") ? parseRecord(text) : undefined;
  return fields ? flattenJsonEntries(fields) : readAssignments(text.split(/\r?\n/));
}

/** What stands in a TOML text before its first table. */
export function parseCodexTomlTopLevel(text: string): ReadonlyMap<string, string> {
  const lines = text.split(/\r?\n/);
  const firstTable = lines.findIndex((line) => line.trim().startsWith("["));
  const entries = readAssignments(firstTable === -1 ? lines : lines.slice(0, firstTable));
  return new Map(entries.toReversed());
}

export function projectCodexArtifactContent(
  classification: LocalAiArtifactClassification,
  text: string,
  onSensitive?: SensitiveCallback,
): string {
  return classification.action === "summarize"
    ? summarizeCodexConfig(classification, text, onSensitive)
    : text;
}

export function resolveCodexArtifactName(
  { action }: LocalAiArtifactClassification,
  relativePath: string,
  text: string,
): string | undefined {
  const fields = action === "summarize" ? {} : readFields(relativePath, text);
  return firstNonEmptyString(fields.display_name, fields.name);
}

export function extractCodexArtifactRootProperties(
  classification: LocalAiArtifactClassification,
  primaryRelativePath: string,
  primaryText: string,
): LocalAiRootProperties {
  return extractLocalAiRootProperties({
    classification,
    primaryRelativePath,
    primaryText,
    parseNonMarkdownFields: (text) => readFields(primaryRelativePath, text),
  });
}

function readFields(relativePath: string, text: string): Readonly<Record<string, unknown>> {
  return /\.toml$/i.test(relativePath)
    ? Object.fromEntries(parseCodexTomlTopLevel(text))
    : (parseRecord(text) ?? {});
}

function readAssignments(lines: readonly string[]): (readonly [key: string, value: string])[] {
  return lines.flatMap((line) => {
    const [, key, value] = ASSIGNMENT.exec(line.trim()) ?? [];
    return key && value ? [[key, stripQuotes(value)] as const] : [];
  });
}

/** The value itself, without a remark behind it. */
function stripQuotes(value: string): string {
  const match = /^(?:"([^"]*)"|'([^']*)'|([^"'#]*?))\s*(?:#.*)?$/.exec(value);
  return match?.[1] ?? match?.[2] ?? match?.[3] ?? value;
}

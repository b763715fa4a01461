import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { looksLikeLocalAiSensitiveValue } from "./secret-texts.ts";
import {
  classifyLocalAiSensitiveKey,
  LOCAL_AI_SENSITIVE_CATEGORIES,
  type LocalAiSensitiveCategory,
} from "./sensitive-names.ts";

/** How many secrets were left out, never which. */
export interface LocalAiSensitiveTally {
  readonly total: number;
  readonly byCategory: readonly { readonly category: LocalAiSensitiveCategory; readonly count: number }[];
}

export type LocalAiSettingEntry = readonly [key: string, value: unknown];
export type SensitiveCallback = (tally: LocalAiSensitiveTally) => void;

export interface LocalAiFieldSummary {
  readonly retained: readonly { readonly key: string; readonly value: string }[];
  readonly sensitive: LocalAiSensitiveTally;
  readonly droppedNonAllowlisted: number;
}

/** What of some settings may be stored. */
export function summarizeAllowlistedFields(
  entries: Iterable<LocalAiSettingEntry>,
  allowlist: ReadonlySet<string>,
  format: (value: unknown) => string,
): LocalAiFieldSummary {
  const retained: { key: string; value: string }[] = [];
  const counts = new Map<LocalAiSensitiveCategory, number>();
  let droppedNonAllowlisted = 0;
  for (const [key, value] of entries) {
    const category =
      classifyLocalAiSensitiveKey(key) ?? (looksLikeLocalAiSensitiveValue(value) ? "secret" : null);
    if (category) counts.set(category, (counts.get(category) ?? 0) + 1);
    else if (allowlist.has(key)) retained.push({ key, value: format(value) });
    else droppedNonAllowlisted += 1;
  }
  const byCategory = LOCAL_AI_SENSITIVE_CATEGORIES.flatMap((category) => {
    const count = counts.get(category);
    return count ? [{ category, count }] : [];
  });
  const total = byCategory.reduce((sum, { count }) => sum + count, 0);
  return { retained, sensitive: { total, byCategory }, droppedNonAllowlisted };
}

/** The summary as it is stored, below its title. */
export function renderFieldSummary(title: string, { retained, sensitive }: LocalAiFieldSummary): string {
  const footer = renderLocalAiSensitiveFooter(sensitive);
  const lines = retained.map(({ key, value }) => `${key}: ${value}`);
  return [title, ...lines, ...(footer === undefined ? [] : [footer])].join("\n");
}

export function renderLocalAiSensitiveFooter({
  total,
  byCategory,
}: LocalAiSensitiveTally): string | undefined {
  if (total === 0) return undefined;
  const kinds = byCategory.map(({ category, count }) => `${category} ${count}`).join(", ");
  return `Left out because they may be secret: ${total} (${kinds})`;
}

/** The settings in a JSON value, each under the names that lead to it: "permissions.defaultMode". */
export function flattenJsonEntries(value: unknown, prefix = ""): LocalAiSettingEntry[] {
  if (!isRecord(value)) return prefix ? [[prefix, value]] : [];
  return Object.entries(value as PlainRecord).flatMap(([key, member]) =>
    flattenJsonEntries(member, prefix ? `${prefix}.${key}` : key),
  );
}

export function formatSummaryValue(value: unknown): string {
  if (Array.isArray(value)) return value.map(formatSummaryValue).join(", ");
  return isRecord(value) ? JSON.stringify(value) : String(value);
}

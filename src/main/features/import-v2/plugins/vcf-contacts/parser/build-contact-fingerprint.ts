import { createHash } from "node:crypto";
import type { VcfContentLine, VcfParam } from "./vcf-records.ts";

/** The same for cards that differ only in the order of their lines, in letter case and in blanks. */
export function buildContactFingerprint(lines: readonly VcfContentLine[]): string {
  return createHash("sha256").update(lines.map(formOf).sort().join("\n")).digest("hex");
}

function formOf({ group, nameCanonical, params, valueRaw }: VcfContentLine): string {
  const owner = group === null ? "" : `${group.toLowerCase()}.`;
  // Single blanks stay: to replace millions of them takes long.
  const value = valueRaw
    .trim()
    .replace(/[^\S ]\s*| \s+/g, " ")
    .toLowerCase();
  return `${owner}${nameCanonical};${params.map(formOfParam).sort().join(";")}:${value}`;
}

function formOfParam({ nameCanonical, valuesRaw }: VcfParam): string {
  return `${nameCanonical}=${valuesRaw.map((value) => value.trim().toLowerCase()).join(",")}`;
}

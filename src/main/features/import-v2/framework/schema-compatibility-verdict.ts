import { coerce, satisfies, validRange } from "semver";

const STARTS_WITH_VERSION_NUMBER = /^v?\d+(\.\d|$)/i;

/**
 * Whether a plugin reads this version of its source; null when its manifest can't tell. An entry that is no range of
 * versions is a label, which names one version literally.
 */
export function schemaCompatibilityVerdict(version: string, entries: readonly string[]): boolean | null {
  if (entries.length === 0 || !version || version === "unknown") return null;
  const ranges = entries.filter((entry) => validRange(entry) !== null);
  const hasLabels = ranges.length < entries.length;
  if (hasLabels && entries.includes(version)) return true;
  if (!STARTS_WITH_VERSION_NUMBER.test(version)) return hasLabels ? false : null;
  const number = coerce(version);
  return number && ranges.some((range) => satisfies(number, range));
}

import { isRecord } from "../../../../../shared/values.ts";

/** What stands at a path of metadata, as text. Nothing when it is missing or blank. */
export function valueAt(metadata: unknown, ...path: readonly string[]): string | undefined {
  let value = metadata;
  for (const key of path) value = isRecord(value) ? value[key] : undefined;
  return describeValue(value);
}

/** A text, number or truth value as it stands; the members of a list with commas between them. */
function describeValue(value: unknown): string | undefined {
  if (Array.isArray(value)) {
    return value.flatMap((item) => describeMember(item) ?? []).join(", ") || undefined;
  }
  if (isRecord(value)) return describeMember(value);
  return value === null || value === undefined ? undefined : String(value).trim() || undefined;
}

/** People and addresses are often records of their own. */
function describeMember(member: unknown): string | undefined {
  if (!isRecord(member)) return describeValue(member);
  const { name, address, email, value, label } = member;
  return [name, address, email, value, label].map(describeScalar).find((text) => text !== undefined);
}

function describeScalar(value: unknown): string | undefined {
  return typeof value === "object" ? undefined : describeValue(value);
}

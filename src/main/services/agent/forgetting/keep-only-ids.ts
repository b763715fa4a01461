import { isRecord } from "../../../../../shared/values.ts";

const ID_NAME = /(?:^|_)(?:id|uid|guid)s?$|(?:Id|Uid|Guid)s?$/;
/**
 * Ids that the application has made up, some of them numbers as text. Others, such as those of imported entries, can be the
 * names of files.
 */
const OWN_ID = /^(?:\d{1,9}|(?:[a-z]+[-_:])*[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?::\d+)?)$/i;

/** Leaves of a value only the ids in it, each where it stood: they tell which things it was about, and nothing of them. */
export function keepOnlyIds(value: unknown): unknown {
  if (Array.isArray(value)) {
    const kept = value.map(keepOnlyIds).filter((member) => member !== undefined);
    return kept.length > 0 ? kept : undefined;
  }
  if (!isRecord(value)) return undefined;
  const kept = Object.entries(value)
    .map(([name, member]) => [name, ID_NAME.test(name) ? keepId(member) : keepOnlyIds(member)] as const)
    .filter(([, member]) => member !== undefined);
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

function keepId(value: unknown): unknown {
  if (Number.isInteger(value) || (typeof value === "string" && OWN_ID.test(value))) return value;
  if (!Array.isArray(value)) return keepOnlyIds(value);
  const kept = value.map(keepId).filter((member) => member !== undefined);
  return kept.length > 0 ? kept : undefined;
}

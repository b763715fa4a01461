import { isRecord, type PlainRecord } from "../../../shared/values.ts";

/** Gives what else is kept of a record's member. */
type Exception = (name: string, member: unknown, record: PlainRecord) => unknown;

const ID_NAME = /(?:^|_)(?:id|uid|guid)s?$|(?:Id|Uid|Guid)s?$/;
/**
 * Ids that the application has made up, some of them numbers as text. Others, such as those of imported entries, can be the
 * names of files.
 */
const OWN_ID = /^(?:\d{1,9}|(?:[a-z]+[-_:])*[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?::\d+)?)$/i;

/** Leaves of a value only the ids in it, each where it stood: they tell which things it was about, and nothing of them. */
export function keepOnlyIds(value: unknown, findException: Exception = () => undefined): unknown {
  const keep = (member: unknown): unknown => keepOnlyIds(member, findException);
  if (Array.isArray(value)) return keepSome(value, keep);
  if (!isRecord(value)) return undefined;
  const kept = Object.entries(value)
    .map(([name, member]) => {
      const exception = findException(name, member, value);
      return [name, exception ?? (ID_NAME.test(name) ? keepId(member, keep) : keep(member))] as const;
    })
    .filter(([, member]) => member !== undefined);
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

function keepId(value: unknown, keep: (value: unknown) => unknown): unknown {
  if (Number.isInteger(value) || (typeof value === "string" && OWN_ID.test(value))) return value;
  return Array.isArray(value) ? keepSome(value, (member) => keepId(member, keep)) : keep(value);
}

function keepSome(values: readonly unknown[], keep: (value: unknown) => unknown): unknown {
  const kept = values.map(keep).filter((value) => value !== undefined);
  return kept.length > 0 ? kept : undefined;
}

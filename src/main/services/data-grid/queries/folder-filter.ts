/*
 * Turns a filter on folders into the ids of entries and a flag that tells whether these are wanted
 * or to be left out. A negative operator is replaced by its opposite, a test for names is built
 * from it, and `listEntriesInFolders` applies that test. So `nin` searches as `in` does, and
 * entries that lie in no folder pass it, since they are never among those found.
 */
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { listEntriesInFolders } from "./entry-folders.ts";

export const FOLDER_FIELD = "folder";

type Test = (name: string, wanted: readonly string[]) => boolean;

const TESTS: ReadonlyMap<string, Test> = new Map<string, Test>([
  ["in", (name, wanted) => wanted.includes(name)],
  ["contains", (name, wanted) => wanted.some((part) => name.includes(part))],
  ["startsWith", (name, wanted) => wanted.some((part) => name.startsWith(part))],
  ["endsWith", (name, wanted) => wanted.some((part) => name.endsWith(part))],
]);

/** Each leaves out whatever another operator finds. */
const OPPOSITES: ReadonlyMap<string, string> = new Map([
  ["neq", "eq"],
  ["nin", "in"],
  ["isNull", "isNotNull"],
]);

export interface FoundByFolder {
  readonly ids: readonly number[];
  /** The filter passes all other entries. */
  readonly isOpposite: boolean;
}

/** Nothing for a filter that says nothing. Entries of one datastore are found sooner than all. */
export function findByFolder(
  db: QueryConnection,
  { operator, value }: UiFilter,
  datastore?: unknown,
): FoundByFolder | undefined {
  const opposite = OPPOSITES.get(operator);
  const isWanted = buildTest(opposite ?? operator, value);
  return (
    isWanted && { ids: listEntriesInFolders(db, isWanted, datastore), isOpposite: opposite !== undefined }
  );
}

function buildTest(operator: string, value: unknown): ((name: string) => boolean) | undefined {
  // Needs no value, so it is answered before an empty list of names would void the filter.
  if (operator === "isNotNull") return () => true;
  const test = TESTS.get(operator === "eq" ? "in" : operator);
  // One value or a list will do; whatever isn't a text, or is empty, is dropped. If nothing is
  // left, as with `in` and `[]`, the filter says nothing instead of finding nothing.
  const wanted = [value]
    .flat()
    .filter((name) => typeof name === "string")
    .filter(Boolean);
  return test && wanted.length > 0 ? (name) => test(fold(name), wanted.map(fold)) : undefined;
}

/** Whoever leaves out "spam" means "Spam". */
const fold = (name: string): string => name.normalize().toLowerCase();

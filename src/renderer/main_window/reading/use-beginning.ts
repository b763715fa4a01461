import { useQuery } from "@tanstack/react-query";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { queryRows, type RowQuery } from "../queries/query-rows.ts";
import { useVault } from "../queries/vault-context.ts";
import { textOf, toHits } from "../search/hits.ts";

/** An entry, as far as its beginning is known by it. */
export type BegunEntry = Pick<UiBlock, "_id" | "sourceUid" | "datastoreId">;

export interface Beginning {
  /** Empty where an entry has no text but its title. */
  readonly text: string;
  /** Whose words they are, in a conversation between people. */
  readonly speaker: string;
}

interface Awaited {
  readonly database: string;
  readonly entry: BegunEntry;
  readonly signal: AbortSignal;
  readonly resolve: (beginning: Beginning) => void;
  readonly reject: (error: unknown) => void;
}

/** Rows come into sight together, and are asked for together. */
const GATHERED_MS = 20;
const MOST_AT_ONCE = 100;
const NOTHING: Beginning = { text: "", speaker: "" };

/** How an entry begins, for rows in sight: lists themselves are read without it. Missing until it has come. */
export function useBeginning(entry: BegunEntry | undefined): Beginning | undefined {
  const { id: database } = useVault();
  return useQuery({
    // An update can give an entry another uid, by which alone its beginning is found.
    queryKey: [QueryFamily.CONTENT, database, "beginning", entry?._id, entry?.sourceUid],
    queryFn: ({ signal }) => readBeginning(database, entry!, signal),
    enabled: entry !== undefined,
  }).data;
}

let awaited: readonly Awaited[] = [];
let isReading = false;

function readBeginning(database: string, entry: BegunEntry, signal: AbortSignal): Promise<Beginning> {
  return new Promise((resolve, reject) => {
    awaited = [...awaited, { database, entry, signal, resolve, reject }];
    if (!isReading) void readAwaited();
  });
}

/** One request at a time, so that whoever scrolls fast leaves none behind for rows that are out of sight again. */
async function readAwaited(): Promise<void> {
  isReading = true;
  while (awaited.length > 0) {
    await new Promise((resolve) => setTimeout(resolve, GATHERED_MS));
    const wanted = awaited.filter(({ signal }) => !signal.aborted);
    // Those that came last are the ones in sight.
    const batch = wanted.filter(({ database }) => database === wanted.at(-1)!.database).slice(-MOST_AT_ONCE);
    awaited = wanted.filter((each) => !batch.includes(each));
    if (batch.length > 0) await answer(batch);
  }
  isReading = false;
}

async function answer(batch: readonly Awaited[]): Promise<void> {
  try {
    const beginnings = await fetchBeginnings(
      batch[0]!.database,
      batch.map(({ entry }) => entry),
    );
    for (const { entry, resolve } of batch) resolve(beginnings.get(entry._id) ?? NOTHING);
  } catch (error) {
    for (const { reject } of batch) reject(error);
  }
}

async function fetchBeginnings(
  database: string,
  entries: readonly BegunEntry[],
): Promise<ReadonlyMap<number, Beginning>> {
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    sorts: [],
    filters: [{ field: "beginningOf", operator: "in", value: entries.map(({ _id }) => _id) }],
    pagination: { limit: entries.length, offset: 0 },
  };
  const { data } = await queryRows(request);
  const found = data.map((row) => ({ row, matchedColumns: ["content"], propertyMatches: [] }));
  const idOf = new Map(entries.map(({ _id, ...entry }) => [keyOf(entry), _id]));
  const beginnings = toHits(found, [], "").map(({ excerpt, speaker = "" }, index) => {
    const { idPath, datastoreId } = data[index]!;
    const id = idPath.map((sourceUid) => idOf.get(keyOf({ sourceUid, datastoreId }))).findLast(Boolean);
    return [id!, { text: textOf(excerpt), speaker: speaker === "You" ? "" : speaker }] as const;
  });
  return new Map(beginnings);
}

const keyOf = ({ datastoreId, sourceUid }: Omit<BegunEntry, "_id">): string => `${datastoreId}/${sourceUid}`;

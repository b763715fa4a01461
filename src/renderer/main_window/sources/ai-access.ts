/*
 * Reads and changes which sources and kinds are closed to the assistant. Components take both sets
 * from one cached query per vault, and findClosed reads the same cache without subscribing to it.
 * A change is written into that cache first, then requested id by id, and at the end the query is
 * read again, whether or not the requests succeeded.
 */
import { useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { queryRows } from "../queries/query-rows.ts";
import { useVault } from "../queries/vault-context.ts";
import { activeVaultId } from "../queries/vaults.ts";

/** What the user keeps from the assistant, by `_id`. A closed kind closes all its sources. */
export interface ClosedToAssistant {
  readonly sources: ReadonlySet<number>;
  /**
   * These are compared with a source's datasourceId, not with its own _id.
   */
  readonly kinds: ReadonlySet<number>;
}

export interface AccessChange {
  /**
   * Names the set to change, and with it what the ids stand for: sources or kinds.
   */
  readonly of: keyof ClosedToAssistant;
  readonly ids: readonly number[];
  readonly mayRead: boolean;
}

const keyOf = (vaultId: string) => [QueryFamily.CONTENT, vaultId, "closed-to-assistant"];

/** Nothing while it is being read: whether something is open must not be guessed. */
export function useClosedToAssistant(): ClosedToAssistant | undefined {
  const { id } = useVault();
  return useQuery({
    queryKey: keyOf(id),
    queryFn: async () => {
      const [sources, kinds] = await Promise.all([
        listClosed(id, "datastores"),
        listClosed(id, "datasources"),
      ]);
      return { sources, kinds };
    },
  }).data;
}

export const mayAssistantRead = (
  { _id, datasourceId }: Pick<UiDatastore, "_id" | "datasourceId">,
  { sources, kinds }: ClosedToAssistant,
): boolean => !sources.has(_id) && !kinds.has(datasourceId);

/** What is known of it at this moment, for menus. */
export const findClosed = (): ClosedToAssistant | undefined =>
  queryClient.getQueryData<ClosedToAssistant>(keyOf(activeVaultId()));

/** Shows the change at once, and takes it back when it fails. */
export async function changeAccess(change: AccessChange): Promise<void> {
  const { of, ids, mayRead } = change;
  const vaultId = activeVaultId();
  const queryKey = keyOf(vaultId);
  const aiAccess = mayRead ? "allowed" : "denied";
  // A read already under way could end after the next line and put the old sets back.
  await queryClient.cancelQueries({ queryKey });
  // If the sets were never read, nothing is written: a set made of this change alone would show
  // all others as open.
  queryClient.setQueryData<ClosedToAssistant>(queryKey, (closed) => closed && withChange(closed, change));
  try {
    for (const id of ids) {
      await (of === "sources"
        ? ask(DatastoreIpcChannel.SET_AI_ACCESS, { vaultId, id, aiAccess })
        : ask(DatastoreIpcChannel.SET_DATASOURCE_AI_ACCESS, { vaultId, datasourceId: id, aiAccess }));
    }
  } catch (error) {
    notify("error", `The assistant’s access was not changed. ${explainBriefly(error)}`);
  }
  // Needed after a failure, too: if the second of three ids fails, the first is already changed
  // and the third was not tried, so only a new read shows where things stand.
  await queryClient.invalidateQueries({ queryKey });
}

/**
 * Builds new sets and leaves the cached ones untouched. With 1 and 2 closed and the ids 2 and 3
 * given, opening leaves 1, and closing gives 1, 2 and 3.
 */
function withChange(closed: ClosedToAssistant, { of, ids, mayRead }: AccessChange): ClosedToAssistant {
  const others = [...closed[of]].filter((id) => !ids.includes(id));
  return { ...closed, [of]: new Set(mayRead ? others : [...others, ...ids]) };
}

/**
 * Finds the rows marked "denied". Whatever is not among them counts as open, since
 * mayAssistantRead only looks for membership.
 */
async function listClosed(
  database: string,
  entity: "datastores" | "datasources",
): Promise<ReadonlySet<number>> {
  const { data } = await queryRows({
    database,
    entity,
    filters: [{ field: "ai_access", operator: "eq", value: "denied" }],
    sorts: [],
    pagination: { limit: 1000, offset: 0 },
  });
  return new Set(data.map(({ _id }) => _id));
}

/*
 * Reads the entries of one collection and shows them as a list, with a line above it for those
 * that have vanished from the vault. Once the entries are there, a second query has the collection
 * mark what the vault no longer has; its answer isn't used here. Error, loading and emptiness are
 * each answered before the list is drawn. Opening an entry goes through the route, which is also
 * where the parent can take openId from.
 */
import { useQuery } from "@tanstack/react-query";
import { Album } from "lucide-react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { countOf } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { markVanished } from "./change-collection.ts";
import { useMemberChanges } from "./member-changes.ts";
import { MemberList } from "./member-list.tsx";
import { useCollection } from "./use-collections.ts";

/**
 * The guid serves only to name the list's place together with the vault; requests and routes use
 * the numeric id.
 */
interface CollectionEntriesProps {
  readonly collection: ListedCollection;
  /**
   * Undefined when no entry is open.
   */
  readonly openId: number | undefined;
}

/** What a collection holds, and what it has lost. */
export function CollectionEntries({ collection: { _id, guid }, openId }: CollectionEntriesProps) {
  const { id: vaultId } = useVault();
  const { data, error, refetch } = useCollection(_id);
  // Shared by the line about vanished entries and the list, so both change the collection through
  // the same object.
  const changes = useMemberChanges(_id);
  // Whatever changes in the vault may have taken some away. First come those that can be seen.
  useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "vanished-entries", _id],
    // A query is used for its effect here. With a stale time of zero a finished run doesn't count
    // as fresh, so it runs again when the screen is mounted anew. The key holds vault and
    // collection, so one collection's run doesn't stand in for another's.
    queryFn: () => markVanished(vaultId, _id),
    enabled: data !== undefined,
    staleTime: 0,
  });
  // Checked before the data: if a later read fails, the problem and its retry replace the list
  // even though older entries are still held.
  if (error) {
    return (
      <div className="p-4">
        <Problem what="The entries could not be read." error={error} onRetry={() => void refetch()} />
      </div>
    );
  }
  if (!data) {
    return (
      <div className="p-4">
        <SkeletonLines />
      </div>
    );
  }
  const { liveItems, tombstonedItems } = data;
  // Both kinds count. With 0 live and 2 tombstoned entries the collection is not empty, and the
  // user must still be able to see and remove what was lost.
  if (liveItems.length + tombstonedItems.length === 0) {
    return (
      <EmptyState
        icon={Album}
        title="Nothing in it yet"
        actions={<Button onClick={() => goTo("/browse")}>Browse</Button>}
      >
        Choose “Add to a collection” in the menu of an entry, of rows in a table or of what a search found.
      </EmptyState>
    );
  }
  // What came back can be added again below.
  const gone = tombstonedItems.filter(({ blockId }) => blockId === null);
  // The line takes its own height and the list gets the rest; min-h-0 lets that part shrink below
  // its content instead of pushing the column taller.
  return (
    <div className="flex h-full flex-col">
      {gone.length > 0 && (
        <p className="mx-4 mb-2 flex flex-wrap items-center gap-x-2 text-xs text-text-tertiary">
          {countOf(gone.length, "entry has", "entries have")} vanished from your vault.
          <button
            type="button"
            onClick={() => changes.forget(gone)}
            className="rounded text-text-link hover:underline"
          >
            {gone.length === 1 ? "Take it out" : "Take them out"}
          </button>
        </p>
      )}
      <div className="min-h-0 flex-1">
        <MemberList
          place={`${vaultId} ${guid}`}
          items={data}
          changes={changes}
          openId={openId}
          onOpen={(blockId) => goTo(`/collections/${_id}`, { read: blockId })}
        />
      </div>
    </div>
  );
}

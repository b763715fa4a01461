/*
 * Finds the source that the id in the route names and hands it to SourceEvent. Until it is found,
 * it shows a skeleton, an error or the statement that the source isn't in this vault.
 */
import { SearchX } from "lucide-react";
import { Button } from "../../primitives/button.tsx";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { Screen } from "../../primitives/screen.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { useDatastores } from "../../queries/datastores.ts";
import { goTo } from "../../routing/route.ts";
import { useSourcesInstead } from "../use-sources-instead.ts";
import { SourceEvent } from "./source-event.tsx";

/** What one event of a source's history did to it. */
export function PastEvent({ id, eventId }: { readonly id: string; readonly eventId: number }) {
  const { data: datastores, isError, error, refetch } = useDatastores();
  // The id comes as text, so the number of the source is turned into text to compare them.
  const datastore = datastores?.find(({ _id }) => String(_id) === id);
  // The second argument is undefined while the list loads and false once it is known that the
  // source isn't in it.
  useSourcesInstead(Number(id), datastores && datastore !== undefined);
  if (datastore) return <SourceEvent datastore={datastore} eventId={eventId} />;
  // Checked before the error: a list that was read once still counts when reading it again fails.
  if (datastores) {
    return (
      <Screen title="History" width="full">
        <EmptyState
          icon={SearchX}
          title="This source is not in the vault"
          actions={<Button onClick={() => goTo("/sources")}>All sources</Button>}
        >
          It was deleted, or belongs to another vault.
        </EmptyState>
      </Screen>
    );
  }
  return (
    <Screen title="History">
      {isError ? (
        <Problem what="The source could not be read." error={error} onRetry={refetch} />
      ) : (
        <SkeletonLines />
      )}
    </Screen>
  );
}

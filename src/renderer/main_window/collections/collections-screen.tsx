/*
 * Chooses what the collections route shows: a problem, a skeleton, one collection, a note that the
 * collection is missing, an invitation to create the first, or the whole list. The order of these
 * checks matters, since each relies on the ones before it having been ruled out. Data comes from
 * one query for all collections, so a single one is found in that list and not read by itself.
 */
import { Album, Plus, SearchX } from "lucide-react";
import { ScreenSkeleton } from "../frame/screen-skeleton.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Problem } from "../problems/problem.tsx";
import { goTo, useRoute } from "../routing/route.ts";
import { AllCollections } from "./all-collections.tsx";
import { askAboutCollection } from "./collection-question.ts";
import { OneCollection } from "./one-collection.tsx";
import { useCollections } from "./use-collections.ts";

/** What people have put together by hand. */
export default function CollectionsScreen() {
  // Undefined at /collections, otherwise the text of the second part of the route.
  const [, id] = useRoute().parts;
  const { data: collections, error, refetch } = useCollections();
  if (error) {
    return (
      <Screen title="Collections" width="text">
        <Problem what="The collections could not be read." error={error} onRetry={() => void refetch()} />
      </Screen>
    );
  }
  // Must come before the search below: until the list is there, it can't be said that a collection
  // is missing.
  if (!collections) return <ScreenSkeleton />;
  // Text that is no number becomes NaN and matches nothing, so it ends at the note about a missing
  // collection.
  const collection = collections.find(({ _id }) => _id === Number(id));
  // The key mounts the screen anew when the id changes, so state from one collection isn't carried
  // into the next.
  if (collection) return <OneCollection key={collection._id} collection={collection} />;
  const newCollection = (
    <Button icon={Plus} kind="primary" onClick={() => askAboutCollection({ kind: "create" })}>
      New collection
    </Button>
  );
  // Comes before the check for an empty vault, so a link to a deleted collection is explained even
  // when no collections are left.
  if (id !== undefined) {
    return (
      <Screen title="Collections" width="full">
        <EmptyState
          icon={SearchX}
          title="This collection is not in the vault"
          actions={<Button onClick={() => goTo("/collections")}>All collections</Button>}
        >
          It was deleted, or belongs to another vault.
        </EmptyState>
      </Screen>
    );
  }
  if (collections.length === 0) {
    return (
      <Screen title="Collections" width="full">
        <EmptyState icon={Album} title="Keep together what belongs together" actions={newCollection}>
          A collection holds entries from any source, in an order of your own. Choose “Add to a collection” in
          the menu of an entry, of rows in a table or of what a search found.
        </EmptyState>
      </Screen>
    );
  }
  return (
    <Screen title="Collections" width="text" actions={newCollection}>
      <AllCollections collections={collections} />
    </Screen>
  );
}

/*
 * Decides what the browse page can show before handing over to the actual view. The route names a
 * source or all of them, and the list of sources tells whether that one exists. Failure, loading,
 * an empty vault and an unknown source are each settled in turn, so the view starts only with a
 * usable route.
 */
import { Library, SearchX } from "lucide-react";
import { ScreenSkeleton } from "../frame/screen-skeleton.tsx";
import { ImportButton } from "../imports/import-button.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { goTo } from "../routing/route.ts";
import { useSourcesInstead } from "../sources/use-sources-instead.ts";
import { useBrowseRoute } from "./browse/browse-route.ts";
import { BrowseView } from "./browse/browse-view.tsx";

/** What a source, or the whole vault, holds: as a list beside the document that is read, or as a table. */
export default function BrowseScreen() {
  const route = useBrowseRoute();
  const { data: datastores, error, refetch } = useDatastores();
  const datastore = datastores?.find(({ _id }) => _id === route.datastoreId);
  // The second argument has three states: undefined when all sources are listed or the sources
  // aren't loaded yet, and otherwise whether the source was found. As a hook, it must stay above
  // the early returns.
  useSourcesInstead(route.datastoreId, route.isAll ? undefined : datastores && datastore !== undefined);
  // Comes before the check for missing data, or a failed first read would show the skeleton
  // instead of the problem.
  if (error) {
    return (
      <Screen title="Browse" width="text">
        <Problem what="The sources could not be read." error={error} onRetry={() => void refetch()} />
      </Screen>
    );
  }
  if (!datastores) return <ScreenSkeleton />;
  if (datastores.length === 0) {
    return (
      <Screen title="Browse" width="full">
        <EmptyState icon={Library} title="Nothing to browse yet" actions={<ImportButton />}>
          Conversations, mail, notes and files that you import can be read here.
        </EmptyState>
      </Screen>
    );
  }
  // An id that is no integer counts as none and lists all sources, so only a well-formed id
  // without a match gets here.
  if (!route.isAll && !datastore) {
    return (
      <Screen title="Browse" width="full">
        <EmptyState
          icon={SearchX}
          title="This source is not in the vault"
          actions={<Button onClick={() => goTo("/browse")}>Browse all sources</Button>}
        >
          It was deleted, or belongs to another vault.
        </EmptyState>
      </Screen>
    );
  }
  // From here on, a missing source can only mean that all are listed.
  return <BrowseView route={route} datastore={datastore} />;
}

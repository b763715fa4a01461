import { Library, Unplug } from "lucide-react";
import { ScreenSkeleton } from "../frame/screen-skeleton.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { goTo } from "../routing/route.ts";
import { useBrowseRoute } from "./browse/browse-route.ts";
import { BrowseView } from "./browse/browse-view.tsx";

/** What a source, or the whole vault, holds: as a list beside the document that is read, or as a table. */
export default function BrowseScreen() {
  const route = useBrowseRoute();
  const { data: datastores, error, refetch } = useDatastores();
  if (error) {
    return (
      <div className="mx-auto max-w-xl px-6 py-16">
        <Problem what="The sources could not be read." error={error} onRetry={() => void refetch()} />
      </div>
    );
  }
  if (!datastores) return <ScreenSkeleton />;
  if (datastores.length === 0) {
    return (
      <EmptyState
        icon={Library}
        title="Nothing to browse yet"
        actions={
          <Button kind="primary" onClick={() => goTo("/imports/new")}>
            Import something
          </Button>
        }
      >
        Conversations, mail, notes and files that you import can be read here.
      </EmptyState>
    );
  }
  const datastore = datastores.find(({ _id }) => _id === route.datastoreId);
  if (route.datastoreId !== undefined && !datastore) {
    return (
      <EmptyState
        icon={Unplug}
        title="This source is no longer here"
        actions={<Button onClick={() => goTo("/browse")}>Browse all sources</Button>}
      >
        It has been deleted, or it belongs to another vault.
      </EmptyState>
    );
  }
  return <BrowseView route={route} datastore={datastore} />;
}

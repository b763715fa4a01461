import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { useDatastores } from "../queries/datastores.ts";
import { DatastoreIcon } from "../sources/datastore-icon.tsx";

/** The icon of the source that an entry is from. */
export function EntryIcon({ entry: { datastoreId, datasourceName } }: { entry: UiBlock }) {
  const datastore = useDatastores().data?.find(({ _id }) => _id === datastoreId);
  return <DatastoreIcon datastore={datastore ?? { datasourceName, metadata: null }} />;
}

import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ThingMenu } from "../deeds/thing-menu.tsx";
import { useClosedToAssistant } from "./ai-access.ts";

/** All that can be done with the source whose page is shown. */
export function SourceMenu({ datastore }: { readonly datastore: UiDatastore }) {
  // It tells whether the assistant may read the source.
  useClosedToAssistant();
  return <ThingMenu kind="source" thing={datastore} />;
}

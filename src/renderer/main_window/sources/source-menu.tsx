import { Ellipsis } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useDeeds } from "../deeds/use-deeds.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { useClosedToAssistant } from "./ai-access.ts";

/** All that can be done with the source whose page is shown. */
export function SourceMenu({ datastore }: { readonly datastore: UiDatastore }) {
  useClosedToAssistant();
  return (
    <Menu groups={useDeeds("source", datastore)}>
      <IconButton icon={Ellipsis} label="More for this source" />
    </Menu>
  );
}

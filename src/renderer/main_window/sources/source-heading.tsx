/*
 * Shows the icon and name of a source for use as a heading. The name can be edited in place unless
 * explainFixedName has something to say about the source, in which case it is plain text.
 */
import { explainFixedName } from "../../../../shared/augmentation/derived-sources.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useVault } from "../queries/vault-context.ts";
import { renameSource } from "./change-source.ts";
import { EditableText } from "./editable-text.tsx";
import { IconPicker } from "./icon-picker.tsx";

/** The icon and the name of a source, which change where they stand. */
export function SourceHeading({ datastore }: { readonly datastore: UiDatastore }) {
  const { guid, name } = datastore;
  const vault = useVault();
  // The GUID as key gives another source a fresh field, and in the draft key it keeps unsaved
  // names apart by source.
  return (
    <span className="flex items-center gap-2">
      <IconPicker datastore={datastore} />
      <span className="min-w-0 flex-1 pl-1.5">
        {explainFixedName(datastore) ? (
          name
        ) : (
          <EditableText
            key={guid}
            label="Name"
            value={name}
            isRequired
            draftKey={`${guid}:name`}
            onSave={(text) => renameSource(vault.id, datastore, text)}
          />
        )}
      </span>
    </span>
  );
}

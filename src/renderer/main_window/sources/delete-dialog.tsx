/*
 * Asks before sources are deleted, and says what goes with them. The chosen sources are matched
 * with the latest list, and their ids fetch a preview that the confirm button waits for.
 * Consequence puts the preview, the entry counts and the assistant's access into words. Confirming
 * hands a single source to deleteSource and several to deleteSources.
 */
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { PreviewDeletionResponse } from "../../../main/services/datastore/datastore-requests.ts";
import { countOf } from "../formats/numbers.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { useClosedToAssistant } from "./ai-access.ts";
import { deleteSource, deleteSources } from "./deletions.ts";
import { nameAllEntries } from "./describe-entries.ts";
import { useEntryCounts } from "./entry-counts.ts";
import { listWhatGoes } from "./list-what-goes.ts";
import { OldDatabaseNote, useDeletionPreview } from "./what-goes-along.tsx";

interface DeleteDialogProps {
  readonly datastores: readonly UiDatastore[];
  readonly onClose: () => void;
}

/**
 * Keeps the dialog short: of 8 sources, six are named and a last line counts the other 2.
 */
const MOST_NAMES = 6;

export function DeleteDialog({ datastores: chosen, onClose }: DeleteDialogProps) {
  const vault = useVault();
  // An import may fill them while the question is open.
  const latest = useDatastores().data;
  // A source that is no longer in the list stays as it was chosen, so the number in the question
  // doesn't change while it is open.
  const datastores = chosen.map((each) => latest?.find(({ guid }) => guid === each.guid) ?? each);
  const single = datastores.length === 1 ? datastores[0] : undefined;
  const count = countOf(datastores.length, "source");
  // Zero or negative for up to six sources, and the last line is then left out.
  const others = datastores.length - MOST_NAMES;
  // The dialog opens without waiting: until the preview is there, Consequence gets undefined, and
  // confirming isn't ready.
  const { data: preview, isPending } = useDeletionPreview({ datastoreIds: datastores.map(({ _id }) => _id) });
  return (
    <ConfirmDialog
      title={single ? `Delete “${single.name}”?` : `Delete ${count}?`}
      consequence={<Consequence datastores={datastores} preview={preview} onClose={onClose} />}
      isReady={!isPending}
      confirmLabel={single ? "Delete source" : `Delete ${count}`}
      failure={single ? "The source could not be deleted." : "The sources could not be deleted."}
      onConfirm={() => (single ? deleteSource(vault.id, single) : deleteSources(vault.id, datastores))}
      onClose={onClose}
    >
      {!single && (
        <ul className="flex flex-col gap-1 pb-1 text-text-secondary">
          {datastores.slice(0, MOST_NAMES).map(({ guid, name }) => (
            <li key={guid} className="truncate">
              {name}
            </li>
          ))}
          {others > 0 && <li className="text-text-tertiary">and {countOf(others, "other")}</li>}
        </ul>
      )}
    </ConfirmDialog>
  );
}

interface ConsequenceProps extends DeleteDialogProps {
  readonly preview: PreviewDeletionResponse | undefined;
}

function Consequence({ datastores, preview, onClose }: ConsequenceProps) {
  const counts = useEntryCounts();
  const closed = useClosedToAssistant();
  // Blocks only tell whether anything was imported; the number shown to the user is that of the
  // entries.
  const blockCount = datastores.reduce((sum, datastore) => sum + datastore.blockCount, 0);
  const it = datastores.length === 1 ? "it" : "them";
  const files = "the copies of imported files";
  const going = listWhatGoes(preview, it, [files]);
  // When the list is this very phrase, nothing else goes along. With no blocks either, the sources
  // are empty and the longer warning would mislead.
  if (blockCount === 0 && going === files) return <p>Nothing has been imported into it yet.</p>;
  // Counts that are not there yet add 0. With a sum of 0 the sentence says "What it holds" instead
  // of a number.
  const entryCount = datastores.reduce((sum, { _id }) => sum + (counts?.get(_id)?.all ?? 0), 0);
  const entries = nameAllEntries(datastores, counts);
  // A closed kind also closes what is imported later.
  const isReopened = datastores.some(
    ({ _id, datasourceId }) => closed?.sources.has(_id) && !closed.kinds.has(datasourceId),
  );
  // The note about importing again is for sources closed one by one while their kind is open. If
  // the kind is closed as well, a new import stays closed, and the note is left out. One such
  // source among several is enough to show it.
  return (
    <>
      <p>
        {entryCount > 0 ? countOf(entryCount, ...entries) : "What it holds"} will leave this vault and its
        search, and so will {going}. The originals stay where they are. This can’t be undone.
      </p>
      {isReopened && (
        <p className="mt-2">
          If you import {it} again, the assistant can read {it} until you close {it}.
        </p>
      )}
      <OldDatabaseNote preview={preview} it={it} onLeave={onClose} />
    </>
  );
}

/*
 * Lists deleted sources whose files are still on the disk, largest first, and offers to delete the
 * files of all of them at once. The list may be cut short, but the size, the names in the question
 * and the deletion always cover every source that was passed in.
 */
import { useState } from "react";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import { ask } from "../bridge/ask.ts";
import { listNames } from "../formats/list-names.ts";
import { Button } from "../primitives/button.tsx";
import { showSourceFolder } from "../sources/show-source-folder.ts";
import { DeleteFilesDialog } from "./delete-files-dialog.tsx";
import { Offer } from "./offer.tsx";
import { type DeletedSource, sumBytes } from "./storage-use.ts";

/**
 * With eight sources the five largest are listed, and "Show all" brings the other three. With five
 * or fewer there is no such button.
 */
const SHOWN_AT_FIRST = 5;

interface DeletedSourcesProps {
  readonly sources: readonly DeletedSource[];
}

/**
 * A missing or empty name gets a fixed wording, so that the row and the question still have
 * something to show.
 */
const nameDeleted = ({ name }: DeletedSource) => (name ? nameSource(name) : "Source without a name");

/** Sources that are gone, but for their files. */
export function DeletedSources({ sources }: DeletedSourcesProps) {
  const [isAsked, setAsked] = useState(false);
  const [isAll, setAll] = useState(false);
  // Takes the guids from all sources, not from the shown ones: whoever sees five of eight still
  // deletes eight, as the question says by naming them all.
  const deleteThem = (vaultId: string) =>
    ask(DatastoreIpcChannel.DELETE_KEPT_FILES, { vaultId, datastoreGuids: sources.map(({ guid }) => guid) });
  // toSorted gives a new array, so the list that belongs to the parent keeps its order.
  const largestFirst = sources.toSorted((one, other) => other.bytes - one.bytes);
  const shown = isAll ? largestFirst : largestFirst.slice(0, SHOWN_AT_FIRST);
  return (
    <Offer
      title="Files of deleted sources"
      hint={`${formatBytes(sumBytes(sources))} that stayed when the sources were deleted. The vault doesn’t need them.`}
      label="Delete them"
      onAsk={() => setAsked(true)}
    >
      <ul className="mt-2">
        {shown.map((source) => (
          <li key={source.guid} className="flex min-h-9 flex-wrap items-center gap-x-3 gap-y-1">
            <span dir="auto" className="min-w-0 flex-[1_1_8rem] truncate text-text-secondary">
              {nameDeleted(source)}
            </span>
            <span className="tabular-nums">{formatBytes(source.bytes)}</span>
            <Button size="small" onClick={() => showSourceFolder(source)}>
              Show in folder
            </Button>
          </li>
        ))}
      </ul>
      {shown.length < sources.length && (
        <Button size="small" className="mt-2" onClick={() => setAll(true)}>
          Show all
        </Button>
      )}
      {isAsked && (
        <DeleteFilesDialog
          title="Delete the files of deleted sources?"
          consequence={`They are copies of what was imported into ${listNames(largestFirst.map(nameDeleted))}. The originals stay where they are. This can’t be undone.`}
          failure="The files could not be deleted."
          bytes={sumBytes(sources)}
          onDelete={deleteThem}
          onClose={() => setAsked(false)}
        />
      )}
    </Offer>
  );
}

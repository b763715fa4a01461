/*
 * Lets the user say where an import goes: into a new source with a name and a description, or into
 * one that is there already. The target decides which half is drawn, and each change is written to
 * the shared draft, from which the description is read back here while name and target arrive as
 * props. The two helpers serve the name: one proposes a free one from the known sources, the other
 * asks the main process about what was typed.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ask } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { TextArea, TextField } from "../primitives/field.tsx";
import { Segments } from "../primitives/segments.tsx";
import { Select } from "../primitives/select.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { changeDraft, draftStore } from "./import-draft.ts";
import type { Importer } from "./importers.ts";
import { useSettled } from "./use-settled.ts";

/**
 * Without updatable sources the choice between new and update is not drawn at all, which is why
 * its handler may take the first element unchecked. Switching to an update preselects that first
 * source.
 */
interface TargetFieldsProps {
  /** The sources of this kind. */
  readonly updatable: readonly UiDatastore[];
  /** The one to update, if it isn't to be a new one. */
  readonly target: UiDatastore | undefined;
  /**
   * Typing goes to the draft, so the field changes only when the parent passes the new name back.
   */
  readonly name: string;
  readonly isNameTaken: boolean;
}

/** Whether the import makes a new source, or brings one up to date. */
export function TargetFields({ updatable, target, name, isNameTaken }: TargetFieldsProps) {
  const { description } = useStore(draftStore);
  return (
    <div className="flex flex-col gap-4">
      {updatable.length > 0 && (
        <div>
          <Segments
            label="Where it goes"
            value={target ? "update" : "new"}
            options={[
              { value: "new", label: "New source" },
              { value: "update", label: "Update a source" },
            ]}
            onChange={(value) => changeDraft({ target: value === "new" ? null : updatable[0]!.guid })}
          />
        </div>
      )}
      {target ? (
        <div className="flex flex-col gap-2">
          <Select
            label="Source to update"
            value={target.guid}
            options={updatable.map((datastore) => ({
              value: datastore.guid,
              label: datastore.name,
              hint: `${countOf(datastore.blockCount, "block")}, changed ${formatAgo(datastore.editedTime)}`,
            }))}
            onChange={(guid) => changeDraft({ target: guid })}
            className="w-full"
          />
          <p className="text-text-secondary">
            Adds what is new and takes over what has changed. What is no longer in the export is removed from
            the source.
          </p>
        </div>
      ) : (
        <>
          <TextField
            label="Name"
            value={name}
            error={isNameTaken ? "Another source has this name. Choose a different one." : null}
            onChange={(event) => changeDraft({ name: event.target.value })}
          />
          <TextArea
            label="Description (optional)"
            rows={2}
            value={description}
            placeholder="What is in it, or whose it is"
            onChange={(event) => changeDraft({ description: event.target.value })}
          />
        </>
      )}
    </div>
  );
}

/** The name of the kind, with a number if there is one like it. */
export function suggestName({ name }: Importer, datastores: readonly UiDatastore[]): string {
  // Compared in lower case, so that names that differ only in capitals count as the same.
  const taken = new Set(datastores.map((datastore) => datastore.name.toLowerCase()));
  let suggestion = name;
  // Counts up from 2 until a name is free. If “Notes” and “notes 2” are taken, “Notes” yields
  // “Notes 3”. It ends because the set is finite.
  for (let number = 2; taken.has(suggestion.toLowerCase()); number++) suggestion = `${name} ${number}`;
  return suggestion;
}

/**
 * False also while the first answer is pending or when it could not be had, so false doesn’t prove
 * that the name is free.
 */
export function useNameIsTaken(typed: string): boolean {
  const { id: vaultId } = useVault();
  // Trimmed before it settles, so that a space at the end starts no new check.
  const name = useSettled(typed.trim());
  const { data } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "is-name-taken", name],
    queryFn: () => ask<{ exists: boolean }>(DatastoreIpcChannel.CHECK_NAME_UNIQUENESS, { vaultId, name }),
    enabled: name !== "",
    placeholderData: keepPreviousData,
  });
  // An empty name is never asked about, but the answer to the previous name is still kept as
  // placeholder. Without the first test, a cleared field could be reported as taken.
  return name !== "" && data?.exists === true;
}

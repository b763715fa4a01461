import { RadioGroup } from "radix-ui";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { formatAgo } from "../formats/times.ts";
import { Select } from "../primitives/select.tsx";
import { describeEntries } from "../sources/describe-entries.ts";
import { useEntryCounts } from "../sources/entry-counts.ts";
import { ChoiceCard } from "./choice-card.tsx";
import { changeDraft } from "./import-draft.ts";
import type { Importer } from "./importers.ts";
import { findNamedAlike } from "./likely-target.ts";

interface TargetChoiceProps {
  readonly importer: Importer;
  /** The sources of this kind, of which there is at least one. */
  readonly updatable: readonly UiDatastore[];
  /** The GUID of one, or null for a new source. */
  readonly target: string | null | undefined;
  /** What the chosen export is called. */
  readonly exportName?: string;
  /** The records come from the service itself. */
  readonly isFetched?: boolean;
}

const HINTS_ON_ACCOUNTS = {
  update: "This is an export of the same account.",
  make: "This is another account’s, or to be kept apart from what is here.",
};
const HINTS_ON_SERVICES = { ...HINTS_ON_ACCOUNTS, update: "It has records of the same account." };
const HINTS_ON_FILES = {
  update: "These are the same files as they are now, or more of them.",
  make: "These are other files, or to be kept apart from what is here.",
};

/** For a folder, which makes a source of its own: the files of two would take turns in one. */
export const UPDATE_THERE = "To update another source with it, choose “Update now” there.";

/** Whether the import brings a source up to date or makes a new one. To guess would double records, or mix them. */
export function TargetChoice({
  importer,
  updatable,
  target,
  exportName = "",
  isFetched = false,
}: TargetChoiceProps) {
  const likeliest = findNamedAlike(exportName, updatable)!;
  const isSingle = updatable.length === 1;
  const counts = useEntryCounts();
  const hints = isFetched ? HINTS_ON_SERVICES : hintsFor(importer);
  return (
    <div className="flex flex-col gap-2">
      <h2 id="target" className="font-medium">
        Where should it go?
      </h2>
      <RadioGroup.Root
        aria-labelledby="target"
        value={target === undefined ? "" : target === null ? "new" : "update"}
        onValueChange={(value) => changeDraft({ target: value === "new" ? null : likeliest.guid })}
        className="grid gap-2 sm:grid-cols-2"
      >
        <ChoiceCard
          value="update"
          label={isSingle ? `Update “${likeliest.name}”` : "Update a source"}
          hint={hints.update}
        />
        <ChoiceCard value="new" label="Make a new source" hint={hints.make} />
      </RadioGroup.Root>
      {typeof target === "string" && !isSingle && (
        <Select
          label="Source to update"
          value={target}
          options={updatable.map((datastore) => ({
            value: datastore.guid,
            label: datastore.name,
            hint: `${counts?.has(datastore._id) ? `${describeEntries(datastore, counts.get(datastore._id)!)}, ` : ""}changed ${formatAgo(datastore.editedTime)}`,
          }))}
          onChange={(guid) => changeDraft({ target: guid })}
          className="w-full"
        />
      )}
    </div>
  );
}

const hintsFor = ({ guide, isRemote }: Importer) =>
  guide.mainFile || isRemote ? HINTS_ON_ACCOUNTS : HINTS_ON_FILES;

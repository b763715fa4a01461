import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { isSamePlace } from "../../../../shared/datasources/is-same-place.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { isPlaceNoted } from "../sources/source-abilities.ts";
import type { Importer } from "./importers.ts";
import type { FoundExport } from "./recognise-export.ts";

interface MissingChoiceProps {
  /** The source to bring up to date. */
  readonly target: UiDatastore;
  /** Whether the update reads what the source follows. */
  readonly isFollowed: boolean;
  readonly takesOutMissing: boolean;
  readonly onChange: (takesOutMissing: boolean) => void;
}

/** What an update does to the entries of a source that it doesn't find, and whether it is to take out all of them. */
export const MissingChoice = ({ target, isFollowed, takesOutMissing, onChange }: MissingChoiceProps) => (
  <div className="flex flex-col gap-3">
    <p className="max-w-prose text-text-secondary">
      What is new or changed comes in.
      {!takesOutMissing && (isFollowed ? " What was deleted there is taken out." : " Nothing is taken out.")}
    </p>
    <CheckboxField
      label="Take out what is missing here"
      hint={`Only if this is all that “${target.name}” should hold.`}
      checked={takesOutMissing}
      onChange={onChange}
    />
  </div>
);

/** Whether a source loses by itself what is gone from where it is read now. */
export const isFollowedPlace = (target: UiDatastore, { path }: FoundExport, importer: Importer): boolean =>
  importer.follows !== "account" && isPlaceNoted(target) && isSamePlace(target.sourceUri, path, importer);

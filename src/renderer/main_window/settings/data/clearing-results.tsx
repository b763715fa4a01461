import { CircleAlert, CircleCheck } from "lucide-react";
import type { ClearUserDataResult } from "../../../../../shared/channels/system.ts";
import {
  CLEAR_DATA_LABELS,
  type ClearDataCategory,
} from "../../../../../shared/user-data/clear-data-categories.ts";
import { explainClearingFailure } from "./explain-clearing-failure.ts";

/** What became of each kind of data. */
export function ClearingResults({ result }: { result: ClearUserDataResult }) {
  const { success, results, restartRequired } = result;
  const categories = Object.entries(results) as [ClearDataCategory, (typeof results)[string]][];
  return (
    <div role="status">
      <p className="font-medium">
        {success ? "The data is deleted." : "Not everything could be deleted."}{" "}
        {restartRequired && "Kestrune closes now. Open it again to go on."}
      </p>
      <ul className="mt-2 flex flex-col gap-1.5">
        {categories.map(([category, { success, error }]) => (
          <li key={category} className="flex items-start gap-2">
            {success ? (
              <CircleCheck aria-label="Deleted" className="mt-0.5 size-4 shrink-0 text-accent-success" />
            ) : (
              <CircleAlert
                aria-label="Not deleted"
                className="mt-0.5 size-4 shrink-0 text-error-foreground"
              />
            )}
            <span className="min-w-0 break-words">
              {CLEAR_DATA_LABELS[category]}
              {!success && <span className="text-text-secondary">: {explainClearingFailure(error)}</span>}
            </span>
          </li>
        ))}
      </ul>
    </div>
  );
}

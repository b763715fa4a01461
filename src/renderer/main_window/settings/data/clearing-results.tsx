/*
 * Reports the outcome of a deletion, kind by kind, in one of two forms. If something failed and a
 * restart is needed, it is a dialog whose button quits the application; in every other case it is
 * a status message within the page. Both forms share CategoryList, which adds an explained error
 * to each kind that failed.
 */
import { CircleAlert, CircleCheck } from "lucide-react";
import { type ClearUserDataResult, SystemIpcChannel } from "../../../../../shared/channels/system.ts";
import {
  CLEAR_DATA_LABELS,
  type ClearDataCategory,
} from "../../../../../shared/user-data/clear-data-categories.ts";
import { ask } from "../../bridge/ask.ts";
import { Button } from "../../primitives/button.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { explainClearingFailure } from "./explain-clearing-failure.ts";

const INCOMPLETE = "Not everything could be deleted.";

/** What became of each kind of data. */
export function ClearingResults({ result }: { result: ClearUserDataResult }) {
  const { success, restartRequired } = result;
  // Here the application is left for the user to close, so the message has to stay in front. A
  // full success with a restart says only that it closes now, and a failure without a restart
  // leaves the page in use.
  if (!success && restartRequired) return <LastWords result={result} />;
  return (
    <div role="status">
      <p className="font-medium">
        {success ? "The data is deleted." : INCOMPLETE}{" "}
        {restartRequired && "Kestrune closes now. Open it again to go on."}
      </p>
      <CategoryList result={result} />
    </div>
  );
}

/** Stays until the user has closed the application, which lacks some of its data by now. */
const LastWords = ({ result }: { result: ClearUserDataResult }) => (
  <Dialog
    title={INCOMPLETE}
    description="Close Kestrune and open it again to go on."
    width="small"
    actions={
      <Button kind="primary" onClick={() => void ask(SystemIpcChannel.QUIT)}>
        Close Kestrune
      </Button>
    }
  >
    <CategoryList result={result} />
  </Dialog>
);

/**
 * Shows just the kinds that the result contains. Object.entries gives its keys as plain strings,
 * hence the cast to look up the label. For a success the icon's label is the only text that tells
 * the outcome, so it can't be dropped as decoration.
 */
const CategoryList = ({ result }: { result: ClearUserDataResult }) => (
  <ul className="mt-2 flex flex-col gap-1.5">
    {Object.entries(result.results).map(([category, { success, error }]) => (
      <li key={category} className="flex items-start gap-2">
        {success ? (
          <CircleCheck aria-label="Deleted" className="mt-0.5 size-4 shrink-0 text-accent-success" />
        ) : (
          <CircleAlert aria-label="Not deleted" className="mt-0.5 size-4 shrink-0 text-error-foreground" />
        )}
        <span className="min-w-0 break-words">
          {CLEAR_DATA_LABELS[category as ClearDataCategory]}
          {!success && <span className="text-text-secondary">: {explainClearingFailure(error)}</span>}
        </span>
      </li>
    ))}
  </ul>
);

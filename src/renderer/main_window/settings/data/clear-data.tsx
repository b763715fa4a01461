/*
 * Lets the user choose kinds of data, has the choice confirmed, and shows what became of each
 * kind. The choice lives here, goes to the clearing channel as it stands, and is emptied when an
 * answer comes back that isn't a decline. After that, what the window itself remembers of searches
 * and vaults is dealt with too, if those kinds were chosen. The result stays above the checkboxes
 * until another one replaces it.
 */
import { useState } from "react";
import { type ClearUserDataResult, SystemIpcChannel } from "../../../../../shared/channels/system.ts";
import {
  CLEAR_DATA_CATEGORIES,
  CLEAR_DATA_LABELS,
  type ClearDataCategory,
} from "../../../../../shared/user-data/clear-data-categories.ts";
import { askForOutcome } from "../../bridge/ask.ts";
import { Button } from "../../primitives/button.tsx";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { forgetSearchedWords } from "../../routing/kept-addresses.ts";
import { forgetLostVaults } from "../../vaults/forget-vaults.ts";
import { SettingGroup } from "../setting-list.tsx";
import { CATEGORY_MEANINGS } from "./categories.ts";
import { ClearingResults } from "./clearing-results.tsx";

/** Deletes chosen kinds of data, after the user has typed a word. */
export function ClearData() {
  // Holds the kinds in the order of clicking. The confirmation therefore filters the full list of
  // categories instead of mapping this one, which gives it the same order as the checkboxes.
  const [chosen, setChosen] = useState<readonly ClearDataCategory[]>([]);
  const [isAsking, setAsking] = useState(false);
  const [result, setResult] = useState<ClearUserDataResult | null>(null);
  // True only if this kind is the single choice: with "agents" chosen after it, the joined text is
  // "cacheAndTemp,agents" and doesn't match. The confirmation then asks for no typed word and
  // doesn't say that the application closes.
  const isCacheOnly = chosen.join() === "cacheAndTemp";
  const clear = async () => {
    const answer = await askForOutcome(SystemIpcChannel.CLEAR_USER_DATA, { categories: chosen });
    // A decline leaves the choice and any earlier result as they were, so the user can try again
    // without choosing anew.
    if (answer.isDeclined) return;
    setResult(answer);
    // This takes effect with the next render. The name chosen still holds the old choice here, so
    // the two checks below see what was sent.
    setChosen([]);
    if (chosen.includes("userProfile")) forgetSearchedWords();
    // Awaited, so that the promise given to the confirmation doesn't settle before this is done.
    if (chosen.includes("vaults")) await forgetLostVaults();
  };
  return (
    <SettingGroup title="Delete data" description="What you choose is deleted for good.">
      {result && <ClearingResults result={result} />}
      <div className="flex flex-col gap-4">
        {CLEAR_DATA_CATEGORIES.map((category) => (
          <CheckboxField
            key={category}
            label={CLEAR_DATA_LABELS[category]}
            hint={CATEGORY_MEANINGS[category]}
            checked={chosen.includes(category)}
            onChange={(isChosen) =>
              setChosen(isChosen ? [...chosen, category] : chosen.filter((other) => other !== category))
            }
          />
        ))}
        <div className="mt-2">
          <Button kind="danger" disabled={chosen.length === 0} onClick={() => setAsking(true)}>
            Delete chosen data
          </Button>
        </div>
      </div>
      {isAsking && (
        <ConfirmDialog
          title="Delete this data for good?"
          consequence={
            isCacheOnly
              ? "Kestrune makes these files again when it needs them."
              : "It can’t be brought back. Kestrune closes afterwards: open it again to go on."
          }
          confirmLabel="Delete data"
          typeToConfirm={isCacheOnly ? undefined : "delete"}
          failure="Nothing was deleted."
          onConfirm={clear}
          onClose={() => setAsking(false)}
        >
          <ul className="mb-4 list-disc pl-5">
            {CLEAR_DATA_CATEGORIES.filter((category) => chosen.includes(category)).map((category) => (
              <li key={category}>{CLEAR_DATA_LABELS[category]}</li>
            ))}
          </ul>
        </ConfirmDialog>
      )}
    </SettingGroup>
  );
}

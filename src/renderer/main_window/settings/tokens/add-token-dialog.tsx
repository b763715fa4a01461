/*
 * Takes a new token, tests it where the service offers a test, unlocks the storage and only then
 * stores it. The result of a test lives in the trial, which steers the error text, the submit
 * label and whether the next submit tests again. Typing clears it, so a result never applies to
 * other text than was tested.
 */
import { useState } from "react";
import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { notify } from "../../notifications/notify.ts";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import { useIsShown } from "../../primitives/use-is-shown.ts";
import { KeyField } from "./key-field.tsx";
import type { TokenService, TokenTrial } from "./token-services.ts";
import { unlockSecrets } from "./unlock-secrets.ts";

interface AddTokenDialogProps {
  readonly service: TokenService;
  readonly replaces: boolean;
  readonly onClose: () => void;
}

/** Where the service can be asked about a token, it is before the token takes the place of another. */
export function AddTokenDialog({ service, replaces, onClose }: AddTokenDialogProps) {
  const { id, maker, word, tokenPage, purpose, tryFirst } = service;
  const [token, setToken] = useState("");
  const [trial, setTrial] = useState<TokenTrial | null>(null);
  const isShown = useIsShown();
  // After "untold", say because the service was offline, the next submit skips the test. A refused
  // token is tested again each time and can't be saved this way.
  const isUntold = trial?.outcome === "untold";
  const save = async () => {
    const given = token.trim();
    // Who has read that nobody could tell may save it all the same.
    const latest = isUntold ? undefined : await tryFirst?.(given);
    // The dialog may have been closed during the test; a token that the user gave up must not be
    // stored.
    if (!isShown.current) return;
    if (latest && latest.outcome !== "accepted") return setTrial(latest);
    // Unlocking can wait long for the user, hence the second look at whether the dialog is still
    // there.
    if (!(await unlockSecrets()) || !isShown.current) return;
    await askOlder(SettingsLegacyIpcChannel.SET_TOKEN, { service: id, token: given, userInitiated: true });
    // An accepted token can carry a remark, such as a used-up account. It is saved, but reported
    // as a warning with that remark.
    notify(
      latest?.remark ? "warning" : "success",
      `The ${word} for ${maker} is saved. ${latest?.remark ?? ""}`.trim(),
    );
    onClose();
  };
  return (
    <FormDialog
      title={replaces ? `Change the ${word} for ${maker}` : `Add a ${word} for ${maker}`}
      description={purpose}
      submitLabel={isUntold ? "Save untested" : tryFirst ? "Test and save" : "Save"}
      values={token}
      isReady={token.trim() !== ""}
      failure={`The ${word} could not be saved.`}
      onSubmit={save}
      onClose={onClose}
    >
      <KeyField
        word={word}
        maker={maker}
        page={tokenPage}
        value={token}
        error={trial?.remark}
        onChange={(typed) => {
          setToken(typed);
          setTrial(null);
        }}
      />
    </FormDialog>
  );
}

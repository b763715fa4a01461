/*
 * Shows whether a service's token is stored, and lets the user add, test, change or delete it. The
 * query's three states drive the row: undefined is not known yet, null is none, and an object is a
 * stored token. Results of a test and the token's end share one piece of text, which stands in for
 * the usual hint. Each step that reads the secret unlocks the storage first.
 */
import { useMutation } from "@tanstack/react-query";
import { Ellipsis } from "lucide-react";
import { useState } from "react";
import {
  SettingsLegacyIpcChannel,
  type TokenMetadata,
} from "../../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { formatDay } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu } from "../../primitives/menu.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { SettingRow } from "../setting-list.tsx";
import { AddTokenDialog } from "./add-token-dialog.tsx";
import type { TokenService } from "./token-services.ts";
import { unlockSecrets } from "./unlock-secrets.ts";
import { useToken } from "./use-token.ts";

/** One service's token: the window knows when it was stored, not what it is. */
export function TokenRow({ service }: { service: TokenService }) {
  const { id, name, maker, word, loss } = service;
  const [dialog, setDialog] = useState<"add" | "delete" | null>(null);
  // Null brings back the usual hint. The text is shown only while a token is stored, so an old
  // finding can't outlive a deleted one.
  const [finding, setFinding] = useState<string | null>(null);
  const { data: token, error } = useToken(id);
  // The check turns its failures into text, so they too arrive through onSuccess. A null result,
  // when the user declined to unlock, removes the "Asking" line again.
  const checking = useMutation({
    mutationFn: () => check(service),
    onMutate: () => setFinding(`Asking ${maker}`),
    onSuccess: setFinding,
  });
  // The finding goes as well, since the token may have been changed or deleted in the dialog and
  // the text would be about the old one.
  const close = () => {
    setDialog(null);
    setFinding(null);
  };
  return (
    <div>
      <SettingRow
        label={name}
        hint={<span role="status">{(token && finding) || describe(word, token, error)}</span>}
      >
        {token !== undefined && (
          // The same button before and after: whoever has just added a token still stands on it.
          <Button
            busy={checking.isPending}
            onClick={() => (token ? checking.mutate() : setDialog("add"))}
            aria-label={token ? `Test the ${word} for ${maker}` : `Add ${word} for ${maker}`}
          >
            {token ? "Test" : `Add ${word}`}
          </Button>
        )}
        {token && (
          <Menu
            groups={[
              [
                { label: "Show its end", onSelect: () => void showEnd(service).then(setFinding) },
                { label: "Change", onSelect: () => setDialog("add") },
              ],
              [{ label: "Delete", danger: true, onSelect: () => setDialog("delete") }],
            ]}
          >
            <IconButton icon={Ellipsis} label={`More about the ${word} for ${maker}`} />
          </Menu>
        )}
      </SettingRow>
      {dialog === "add" && <AddTokenDialog service={service} replaces={Boolean(token)} onClose={close} />}
      {dialog === "delete" && (
        <ConfirmDialog
          title={`Delete the ${word} for ${maker}?`}
          consequence={`${loss} The ${word} itself stays valid until you revoke it at ${maker}.`}
          confirmLabel={`Delete ${word}`}
          failure={`The ${word} could not be deleted.`}
          onConfirm={() => askOlder(SettingsLegacyIpcChannel.DELETE_TOKEN, { service: id })}
          onClose={close}
        />
      )}
    </div>
  );
}

function describe(word: string, token: TokenMetadata | null | undefined, error: Error | null): string {
  // A known token goes before an error: when a later refetch fails, the row still shows the date.
  if (token) return `Stored on ${formatDay(token.updatedAt)}`;
  // Null is an answer, undefined is none yet; a loose comparison would report a missing token
  // while still looking.
  if (token === null) return `No ${word} is stored`;
  return error ? `It could not be looked for. ${explainBriefly(error)}` : "Looking for it";
}

async function check(service: TokenService): Promise<string | null> {
  try {
    // The await matters: without it a rejected check would slip past the catch below.
    return (await unlockSecrets()) ? await service.check() : null;
  } catch (error) {
    return `It could not be tested. ${explainBriefly(error)}`;
  }
}

/** Only its last characters ever reach the window, and nothing keeps them. */
async function showEnd({ id, word }: TokenService): Promise<string | null> {
  try {
    // Declining isn't an error, so it ends quietly with null, which clears any earlier finding.
    if (!(await unlockSecrets())) return null;
    const { maskedToken } = await askOlder(SettingsLegacyIpcChannel.GET_SECURE_TOKEN, {
      service: id,
      userInitiated: true,
    });
    return maskedToken;
  } catch (error) {
    // Failures go to a notification instead of the row, whose hint falls back to the storage date.
    notify("error", `The ${word} could not be read. ${explainBriefly(error)}`);
    return null;
  }
}

import { useState } from "react";
import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { openAddress } from "../../content/links/open-address.ts";
import { notify } from "../../notifications/notify.ts";
import { TextField } from "../../primitives/field.tsx";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import type { TokenService } from "./token-services.ts";
import { unlockSecrets } from "./unlock-secrets.ts";

interface AddTokenDialogProps {
  readonly service: TokenService;
  readonly replaces: boolean;
  readonly onClose: () => void;
}

export function AddTokenDialog({ service, replaces, onClose }: AddTokenDialogProps) {
  const { id, name, tokenPage } = service;
  const [token, setToken] = useState("");
  const save = async () => {
    if (!(await unlockSecrets())) return;
    const request = { service: id, token: token.trim(), userInitiated: true };
    await askOlder(SettingsLegacyIpcChannel.SET_TOKEN, request);
    notify("success", `The ${name} token is saved.`);
    onClose();
  };
  return (
    <FormDialog
      title={replaces ? `Replace the ${name} token` : `Add a ${name} token`}
      description={
        <>
          {name} shows your token on{" "}
          <button
            type="button"
            className="text-text-link underline underline-offset-2"
            onClick={() => openAddress(tokenPage)}
          >
            its website
          </button>
          . It lets Kestrune read your records there.
        </>
      }
      submitLabel={replaces ? "Replace token" : "Save token"}
      values={token}
      isReady={token.trim() !== ""}
      failure="The token could not be saved."
      onSubmit={save}
      onClose={onClose}
    >
      <TextField
        label="Token"
        type="password"
        autoComplete="off"
        spellCheck={false}
        autoFocus
        value={token}
        onChange={(event) => setToken(event.target.value)}
      />
    </FormDialog>
  );
}

import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { openAddress } from "../../content/links/open-address.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { TextField } from "../../primitives/field.tsx";
import { Problem } from "../../problems/problem.tsx";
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
  const saving = useMutation({
    // The token is no variable of the mutation, since those are kept.
    gcTime: 0,
    mutationFn: async () => {
      if (!(await unlockSecrets())) return;
      const request = { service: id, token: token.trim(), userInitiated: true };
      await askOlder(SettingsLegacyIpcChannel.SET_TOKEN, request);
      notify("success", `The ${name} token is saved.`);
      onClose();
    },
  });
  const isReady = token.trim() !== "";
  const label = replaces ? "Replace token" : "Save token";
  return (
    <Dialog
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
      width="small"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" form="add-token" kind="primary" disabled={!isReady} busy={saving.isPending}>
            {label}
          </Button>
        </>
      }
    >
      <form
        id="add-token"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady && !saving.isPending) saving.mutate();
        }}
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
        {saving.isError && <Problem what="The token could not be saved." error={saving.error} />}
      </form>
    </Dialog>
  );
}

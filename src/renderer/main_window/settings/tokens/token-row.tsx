import { useMutation, useQuery } from "@tanstack/react-query";
import { Ellipsis } from "lucide-react";
import { useState } from "react";
import {
  SettingsLegacyIpcChannel,
  type TokenMetadata,
} from "../../../../../shared/channels/settings-legacy.ts";
import type { TokenVerdict } from "../../../../main/window/handlers/settings/token-verification.ts";
import { ask } from "../../bridge/ask.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { formatDay } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu } from "../../primitives/menu.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { SettingRow } from "../setting-list.tsx";
import { AddTokenDialog } from "./add-token-dialog.tsx";
import type { TokenService } from "./token-services.ts";
import { unlockSecrets } from "./unlock-secrets.ts";

/** One service's token: the window knows when it was stored, not what it is. */
export function TokenRow({ service }: { service: TokenService }) {
  const { id, name } = service;
  const [dialog, setDialog] = useState<"add" | "delete" | null>(null);
  const [finding, setFinding] = useState<string | null>(null);
  const { data: token, error } = useQuery({
    queryKey: [QueryFamily.TOKENS, id],
    // Null when there is none.
    queryFn: () =>
      askOlder<TokenMetadata | null>(SettingsLegacyIpcChannel.GET_TOKEN_METADATA, { service: id }),
  });
  const check = useMutation({
    mutationFn: () => verify(service),
    onMutate: () => setFinding(`Asking ${name}`),
    onSuccess: setFinding,
  });
  const close = () => {
    setDialog(null);
    setFinding(null);
  };
  return (
    <div>
      <SettingRow
        label={name}
        hint={<span role="status">{(token && finding) || describe(token, error)}</span>}
      >
        {token === null && <Button onClick={() => setDialog("add")}>Add token</Button>}
        {token && (
          <>
            <Button busy={check.isPending} onClick={() => check.mutate()}>
              Check
            </Button>
            <Menu
              groups={[
                [
                  { label: "Show its end", onSelect: () => void showEnd(id).then(setFinding) },
                  { label: "Replace", onSelect: () => setDialog("add") },
                ],
                [{ label: "Delete", danger: true, onSelect: () => setDialog("delete") }],
              ]}
            >
              <IconButton icon={Ellipsis} label={`More about the ${name} token`} />
            </Menu>
          </>
        )}
      </SettingRow>
      {dialog === "add" && <AddTokenDialog service={service} replaces={Boolean(token)} onClose={close} />}
      {dialog === "delete" && (
        <ConfirmDialog
          title={`Delete the ${name} token?`}
          consequence={`Kestrune can’t reach ${name} without it. What you have imported stays. The token itself stays valid until you revoke it at ${name}.`}
          confirmLabel="Delete token"
          failure="The token could not be deleted."
          onConfirm={() => askOlder(SettingsLegacyIpcChannel.DELETE_TOKEN, { service: id })}
          onClose={close}
        />
      )}
    </div>
  );
}

function describe(token: TokenMetadata | null | undefined, error: Error | null): string {
  if (token) return `Stored on ${formatDay(token.updatedAt)}`;
  if (token === null) return "No token is stored";
  return error ? `It could not be looked for. ${explainBriefly(error)}` : "Looking for it";
}

async function verify({ id, name }: TokenService): Promise<string | null> {
  const request = { service: id, userInitiated: true };
  try {
    if (!(await unlockSecrets())) return null;
    const { data } = await ask<{ data: TokenVerdict | null }>(
      SettingsLegacyIpcChannel.VERIFY_REMOTE_TOKEN,
      request,
    );
    if (data?.valid) return `${name} accepts this token.`;
    return explainVerdict(name, data?.error ?? "");
  } catch (error) {
    return `It could not be checked. ${explainBriefly(error)}`;
  }
}

const VERDICTS: readonly (readonly [RegExp, (name: string) => string])[] = [
  [/^Token is invalid/, (name) => `${name} doesn’t accept this token any more. Replace it.`],
  [/^(Network error|Verification timed out)/, (name) => `${name} could not be reached. Try again later.`],
  [/^No verification endpoint/, (name) => `Kestrune can’t ask ${name} about it.`],
  [/^No token found/, () => "It can’t be decrypted any more. Replace it."],
];

function explainVerdict(name: string, error: string): string {
  const explain = VERDICTS.find(([pattern]) => pattern.test(error))?.[1];
  return explain?.(name) ?? "It could not be checked.";
}

/** Only its last characters ever reach the window, and nothing keeps them. */
async function showEnd(service: string): Promise<string | null> {
  try {
    if (!(await unlockSecrets())) return null;
    const { maskedToken } = await askOlder<{ maskedToken: string }>(
      SettingsLegacyIpcChannel.GET_SECURE_TOKEN,
      { service, userInitiated: true },
    );
    return maskedToken;
  } catch (error) {
    notify("error", `The token could not be read. ${explainBriefly(error)}`);
    return null;
  }
}

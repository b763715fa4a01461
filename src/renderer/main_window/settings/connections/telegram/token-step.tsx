/*
 * Takes a bot token, has it checked, and starts the gatekeeper with it before the dialog goes on
 * to the code. The steps in submit depend on their order: only a valid token leads to unlocking
 * the secrets, and only a successful start leads to onDone. A refusal at the check or at the start
 * is shown at the field, whereas an ask that throws rejects the promise that FormDialog gets.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { TerminalIpcChannel } from "../../../../../../shared/channels/terminal.ts";
import { ask } from "../../../bridge/ask.ts";
import { FormDialog } from "../../../primitives/form-dialog.tsx";
import { useIsShown } from "../../../primitives/use-is-shown.ts";
import { KeyField } from "../../tokens/key-field.tsx";
import { unlockSecrets } from "../../tokens/unlock-secrets.ts";
import { explainRefusal } from "./describe-bot.ts";
import { TERMINAL_STATUS } from "./use-terminal-status.ts";

const BOT_FATHER = "https://t.me/BotFather";

interface TokenStepProps {
  readonly replaced: string | undefined;
  readonly onDone: () => void;
  readonly onClose: () => void;
}

export function TokenStep({ replaced, onDone, onClose }: TokenStepProps) {
  const queries = useQueryClient();
  const [token, setToken] = useState("");
  const [refusal, setRefusal] = useState<string>();
  const isShown = useIsShown();
  const submit = async () => {
    const given = token.trim();
    const check = await ask(TerminalIpcChannel.VALIDATE_TOKEN, { token: given });
    if (!check.valid) return setRefusal(explainRefusal(check.error));
    // The dialog may be closed during either wait, so the ref is read twice. The first reading
    // keeps a closed dialog from asking for the secrets, the second keeps the bot from being
    // started after the user has left.
    if (!isShown.current || !(await unlockSecrets()) || !isShown.current) return;
    const start = await ask(TerminalIpcChannel.START_GATEKEEPER, { token: given, userInitiated: true });
    if (!start.started) return setRefusal(explainRefusal(start.error));
    // The code step reads the bot's name and problem from this same query. Waiting here keeps it
    // from opening with the status from before the start.
    await queries.invalidateQueries({ queryKey: TERMINAL_STATUS });
    onDone();
  };
  return (
    <FormDialog
      title="Set up Telegram, step 1 of 2"
      description={`Write /newbot to @BotFather in Telegram. It asks for a name and answers with a token. Whatever you and the assistant write to each other there passes through Telegram.${replaced ? ` The new bot takes the place of @${replaced}.` : ""}`}
      submitLabel="Go on"
      values={token}
      isReady={token.trim() !== ""}
      failure="The bot could not be started."
      onSubmit={submit}
      onClose={onClose}
    >
      <KeyField
        word="token"
        maker="Telegram"
        page={BOT_FATHER}
        value={token}
        error={refusal}
        onChange={(typed) => {
          setToken(typed);
          // The refusal was about the former text, so any edit withdraws it.
          setRefusal(undefined);
        }}
      />
    </FormDialog>
  );
}

/*
 * Shows the Telegram bot as one row with its name, its state, a main button and a menu. The polled
 * status is reduced to a condition, and WORK gives the main button its label and action for it.
 * Starting and stopping run at once through a mutation, while setting up, replacing and taking
 * away open a dialog first. A single dialog state means that no two of these are open together.
 * The dialogs do their own work, and the row follows through the shared status query.
 */
import { useMutation } from "@tanstack/react-query";
import { Ellipsis } from "lucide-react";
import { useState } from "react";
import { TerminalIpcChannel } from "../../../../../../shared/channels/terminal.ts";
import { ask } from "../../../bridge/ask.ts";
import { notify } from "../../../notifications/notify.ts";
import { Button } from "../../../primitives/button.tsx";
import { ConfirmDialog } from "../../../primitives/confirm-dialog.tsx";
import { IconButton } from "../../../primitives/icon-button.tsx";
import { Menu } from "../../../primitives/menu.tsx";
import { explainBriefly } from "../../../problems/explain-problem.ts";
import { SettingGroup, SettingRow } from "../../setting-list.tsx";
import { unlockSecrets } from "../../tokens/unlock-secrets.ts";
import { type BotCondition, conditionOf, describeBot } from "./describe-bot.ts";
import { SetupDialog } from "./setup-dialog.tsx";
import { useTerminalStatus } from "./use-terminal-status.ts";

/**
 * In milliseconds. The status hook also refetches on pushed events; polling picks up changes that
 * none of them announces.
 */
const LOOK_AGAIN_MS = 2_000;

type Work = "set up" | "start" | "stop";

/**
 * Being a record over BotCondition, it doesn't compile if a new condition lacks an entry. Label
 * and work are kept apart because the same work has different words: "waiting" reads "Finish
 * setting up" and "unfinished" reads "Set up", yet both open the same dialog.
 */
const WORK: Readonly<Record<BotCondition, readonly [label: string, work: Work]>> = {
  missing: ["Set up", "set up"],
  waiting: ["Finish setting up", "set up"],
  unfinished: ["Set up", "set up"],
  starting: ["Stop", "stop"],
  running: ["Stop", "stop"],
  stopped: ["Start", "start"],
  refused: ["Set up", "set up"],
};

/** The bot through which the user talks with the assistant from elsewhere. */
export function TelegramSettings() {
  const { data: bot, error } = useTerminalStatus({ refetchInterval: LOOK_AGAIN_MS });
  // "set up" begins with the code if the condition is "waiting", and with the token otherwise.
  // "replace" always begins with the token and passes on the name of the present bot. SetupDialog
  // uses hasToken only as its initial state, so a condition that changes while it is open doesn't
  // move it to another step.
  const [dialog, setDialog] = useState<"set up" | "replace" | "take away" | null>(null);
  const working = useMutation({
    // "set up" doesn't come here, because the button opens the dialog for it. Whatever isn't
    // "start" stops the bot, so a further kind of work would need a branch of its own.
    mutationFn: (work: Work): Promise<unknown> =>
      work === "start" ? start() : ask(TerminalIpcChannel.STOP_BOT),
    onError: (failure) => notify("error", `That didn’t work. ${explainBriefly(failure)}`),
  });
  const close = () => setDialog(null);
  const condition = bot && conditionOf(bot);
  // Before the first status both are undefined, and neither the main button nor the menu is
  // rendered.
  const [label, work] = condition ? WORK[condition] : [];
  return (
    <SettingGroup title="Telegram">
      <div>
        <SettingRow
          label={bot?.botUsername ? `@${bot.botUsername}` : "Your assistant on your phone"}
          hint={
            <span role="status">
              {bot ? describeBot(bot) : error ? explainBriefly(error) : "Looking for it"}
            </span>
          }
        >
          {work && (
            <Button
              busy={working.isPending}
              onClick={() => (work === "set up" ? setDialog(work) : working.mutate(work))}
              aria-label={`${label} the Telegram bot`}
            >
              {label}
            </Button>
          )}
          {condition && condition !== "missing" && (
            <Menu
              groups={[
                [
                  { label: "Use another bot", onSelect: () => setDialog("replace") },
                  { label: "Show its log", onSelect: showLog },
                ],
                [{ label: "Take away", danger: true, onSelect: () => setDialog("take away") }],
              ]}
            >
              <IconButton icon={Ellipsis} label="More about the Telegram bot" />
            </Menu>
          )}
        </SettingRow>
        {dialog === "set up" && <SetupDialog hasToken={condition === "waiting"} onClose={close} />}
        {dialog === "replace" && <SetupDialog replaced={bot?.botUsername} onClose={close} />}
        {dialog === "take away" && (
          <ConfirmDialog
            title="Take the Telegram bot away?"
            consequence="It stops, and Kestrune deletes its token and forgets its owner. What you have said there stays in Telegram and under Ask. The bot itself stays yours until you delete it with @BotFather."
            confirmLabel="Take away"
            failure="Not all of it could be taken away."
            onConfirm={() => ask(TerminalIpcChannel.CANCEL_SETUP)}
            onClose={close}
          />
        )}
      </div>
    </SettingGroup>
  );
}

/**
 * Nothing is sent unless the secrets are unlocked. If they aren't, the promise still resolves, so
 * the mutation succeeds and no error is announced.
 */
async function start(): Promise<void> {
  if (await unlockSecrets()) await ask(TerminalIpcChannel.START_BOT, { userInitiated: true });
}

/**
 * Runs outside the mutation, so it has to catch its own failure; otherwise the rejection would go
 * unhandled and the user would learn nothing.
 */
const showLog = (): void =>
  void ask(TerminalIpcChannel.OPEN_LOG).catch((error: unknown) =>
    notify("error", `The log could not be shown. ${explainBriefly(error)}`),
  );

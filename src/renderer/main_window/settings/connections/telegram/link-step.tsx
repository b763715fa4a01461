/*
 * Asks for a link code when the step opens, shows it as a message to send to the bot, and closes
 * by itself when the owner is known. Two queries are polled meanwhile, one for the bot and one for
 * the link, and the second starts only when there is a code. The step is done when the link is
 * made and the bot is connected. A failure to get a code, or a problem of the bot, takes the place
 * of the code.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Copy, ExternalLink } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import { TerminalIpcChannel } from "../../../../../../shared/channels/terminal.ts";
import { useCopy } from "../../../ask/transcript/use-copy.ts";
import { ask } from "../../../bridge/ask.ts";
import { openAddress } from "../../../content/links/open-address.ts";
import { notify } from "../../../notifications/notify.ts";
import { Button } from "../../../primitives/button.tsx";
import { Dialog } from "../../../primitives/dialog.tsx";
import { Problem } from "../../../problems/problem.tsx";
import { useTerminalStatus } from "./use-terminal-status.ts";

const LOOK_AGAIN_MS = 1_000;

/** Shows a code until the bot has got it from its owner. */
export function LinkStep({ onClose }: { onClose: () => void }) {
  const { data: bot } = useTerminalStatus({ refetchInterval: LOOK_AGAIN_MS });
  const code = useMutation({ mutationFn: () => ask(TerminalIpcChannel.GENERATE_LINK_CODE) });
  // The code is part of the key, so a renewed code starts without the link status of the old one,
  // which would call it invalid at once. While a new code is being made the mutation has no data,
  // so this query pauses and no code is shown.
  const { data: link } = useQuery({
    queryKey: ["telegram-link", code.data?.code],
    queryFn: () => ask(TerminalIpcChannel.GET_LINK_STATUS),
    refetchInterval: LOOK_AGAIN_MS,
    enabled: code.isSuccess,
  });
  // An effect event sees the latest render without being a dependency. The code is therefore asked
  // for on mounting and not again at each render that the polling causes.
  const begin = useEffectEvent(() => code.mutate());
  useEffect(() => begin(), []);
  // The two answers come from separate queries and may arrive in either order, so neither alone
  // ends the step.
  const isDone = link?.linked === true && bot?.status === "connected";
  const finish = useEffectEvent(() => {
    notify("success", `@${bot?.botUsername} answers you from now on. Write to it in Telegram.`);
    onClose();
  });
  // Depends on isDone alone: later polls that bring the same result don't repeat the message or
  // call onClose again.
  useEffect(() => {
    if (isDone) finish();
  }, [isDone]);
  // A failed request for a code goes before the bot's problem. The problem is only text, so it is
  // wrapped to give both the form of an Error.
  const failure = code.error ?? (bot?.problem ? new Error(bot.problem) : null);
  return (
    <Dialog
      title="Set up Telegram, step 2 of 2"
      description={`Send this to ${bot?.botUsername ? `@${bot.botUsername}` : "your bot"} in Telegram. Whoever does so is its owner, and it will answer nobody else.`}
      width="small"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Close</Button>
          {bot?.botUsername && (
            <Button
              kind="primary"
              icon={ExternalLink}
              onClick={() => openAddress(`https://t.me/${bot.botUsername}`)}
            >
              Open Telegram
            </Button>
          )}
        </>
      }
    >
      {failure ? (
        <Problem what="The bot can’t find its owner." error={failure} />
      ) : (
        code.data && (
          <CodeToSend
            text={`/link ${code.data.code}`}
            isValid={link?.hasActiveCode ?? true}
            onRenew={() => code.mutate()}
          />
        )
      )}
    </Dialog>
  );
}

interface CodeToSendProps {
  readonly text: string;
  /**
   * Counts as true until the link status has answered, so a fresh code shows at once. When it is
   * false, the code gives way to a button for a new one.
   */
  readonly isValid: boolean;
  readonly onRenew: () => void;
}

function CodeToSend({ text, isValid, onRenew }: CodeToSendProps) {
  const [isCopied, copy] = useCopy();
  if (!isValid) {
    return (
      <div role="status" className="flex flex-wrap items-center justify-between gap-3">
        <p>This code isn’t valid any more.</p>
        <Button onClick={onRenew}>New code</Button>
      </div>
    );
  }
  return (
    <div className="flex flex-wrap items-center justify-between gap-3 rounded-lg bg-surface-2 p-3.5">
      <code className="text-xl font-semibold select-all">{text}</code>
      <Button icon={Copy} onClick={() => copy(text)}>
        {isCopied ? "Copied" : "Copy"}
      </Button>
    </div>
  );
}

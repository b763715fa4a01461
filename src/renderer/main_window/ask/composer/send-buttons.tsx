/*
 * Shows the stop button, the send button or both, depending on whether an answer runs and the
 * draft is empty. While an answer runs, an empty draft leaves only a primary stop button; a filled
 * one makes it quiet and adds sending. Stopping goes through stopOrTakeBack, which may put a
 * waiting message back into the field instead.
 */
import { ArrowUp, LoaderCircle, Square } from "lucide-react";
import { cx } from "../../primitives/cx.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { stopOrTakeBack } from "./take-back.ts";

interface SendButtonsProps {
  readonly runningExecutionId: string | undefined;
  readonly isEmpty: boolean;
  /**
   * This alone disables sending: isSending changes only the icon and the busy state.
   */
  readonly isReady: boolean;
  readonly isSending: boolean;
  readonly onSend: () => void;
}

/** While an answer is written, one can stop it, or send what has its turn after it. */
export function SendButtons({ runningExecutionId, isEmpty, isReady, isSending, onSend }: SendButtonsProps) {
  return (
    <>
      {runningExecutionId && (
        <IconButton
          icon={Square}
          kind={isEmpty ? "primary" : "quiet"}
          label="Stop the answer"
          side="top"
          className="[&>svg]:size-3 [&>svg]:fill-current"
          onClick={() => void stopOrTakeBack(runningExecutionId)}
        />
      )}
      {!(runningExecutionId && isEmpty) && (
        <IconButton
          icon={isSending ? LoaderCircle : ArrowUp}
          kind="primary"
          label={runningExecutionId ? "Send after this answer" : "Send"}
          shortcut="Enter"
          side="top"
          disabled={!isReady}
          aria-busy={isSending}
          className={cx(isSending && "[&>svg]:animate-spin")}
          onClick={onSend}
        />
      )}
    </>
  );
}

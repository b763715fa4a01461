import { useState } from "react";
import { LinkStep } from "./link-step.tsx";
import { TokenStep } from "./token-step.tsx";

interface SetupDialogProps {
  /** Only the code is missing. */
  readonly hasToken?: boolean;
  /** The bot that has to go. */
  readonly replaced?: string | undefined;
  readonly onClose: () => void;
}

/** First the bot's token, then the code that shows who its owner is. */
export function SetupDialog({ hasToken = false, replaced, onClose }: SetupDialogProps) {
  const [isLinking, setLinking] = useState(hasToken);
  return isLinking ? (
    <LinkStep onClose={onClose} />
  ) : (
    <TokenStep replaced={replaced} onDone={() => setLinking(true)} onClose={onClose} />
  );
}

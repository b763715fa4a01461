import { useState } from "react";
import { LinkStep } from "./link-step.tsx";
import { TokenStep } from "./token-step.tsx";

interface SetupDialogProps {
  /** The token is there already. */
  readonly isWaiting: boolean;
  readonly onClose: () => void;
}

/** First the bot's token, then the code that shows who its owner is. */
export function SetupDialog({ isWaiting, onClose }: SetupDialogProps) {
  const [hasToken, setHasToken] = useState(isWaiting);
  return hasToken ? (
    <LinkStep onClose={onClose} />
  ) : (
    <TokenStep onDone={() => setHasToken(true)} onClose={onClose} />
  );
}

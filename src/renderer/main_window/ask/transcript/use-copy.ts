import { useEffect, useState } from "react";
import { notify } from "../../notifications/notify.ts";

const TOLD_MS = 1500;

/** Copies a text, and says for a moment that it has. */
export function useCopy(): readonly [isCopied: boolean, copy: (text: string) => void] {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), TOLD_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = (text: string) =>
    void navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => notify("error", "The text could not be copied. Select it and press Ctrl+C."),
    );
  return [isCopied, copy];
}

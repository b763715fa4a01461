import { useState } from "react";
import { NO_SPENDING_LIMITS, type SpendingLimits } from "../../../../../shared/agent/spending.ts";
import { TextInput } from "../../primitives/field.tsx";
import { useAccount } from "../../queries/account.ts";
import { saveSetting } from "../save-setting.ts";

interface SpendingLimitProps {
  readonly name: keyof SpendingLimits;
  readonly label: string;
}

/** An amount in dollars, or no limit. It counts as soon as one leaves the field. */
export function SpendingLimit({ name, label }: SpendingLimitProps) {
  const limits = { ...NO_SPENDING_LIMITS, ...(useAccount().settings.assistantSpendingLimits as object) };
  const [typed, setTyped] = useState<string>();
  const amount = typed === undefined ? limits[name] : readAmount(typed);
  const save = () => {
    if (amount === undefined) return;
    if (amount !== limits[name]) void saveSetting("assistantSpendingLimits", { ...limits, [name]: amount });
    setTyped(undefined);
  };
  return (
    <div className="w-36">
      <div className="flex items-center gap-2">
        <span aria-hidden className="text-text-tertiary">
          $
        </span>
        <TextInput
          aria-label={label}
          aria-invalid={amount === undefined || undefined}
          inputMode="decimal"
          placeholder="No limit"
          value={typed ?? amount ?? ""}
          onChange={(event) => setTyped(event.target.value)}
          onBlur={save}
          onKeyDown={({ key }) => {
            if (key === "Enter") save();
            if (key === "Escape") setTyped(undefined);
          }}
        />
      </div>
      {amount === undefined && (
        <p role="alert" className="mt-1 text-xs text-error-foreground">
          Write an amount such as 2.50, or nothing.
        </p>
      )}
    </div>
  );
}

/** Null for no limit, and undefined for what is no amount. Many write "2,50". */
function readAmount(text: string): number | null | undefined {
  const written = text
    .trim()
    .replace(/^\$\s*/, "")
    .replace(",", ".");
  if (written === "") return null;
  return /^\d*\.?\d+$/.test(written) && Number(written) > 0 ? Number(written) : undefined;
}

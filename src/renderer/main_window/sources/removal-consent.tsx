import type { RemovedEntries } from "../../../../shared/imports/deletion-consent.ts";
import { formatCount } from "../formats/numbers.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";

interface RemovalConsentProps {
  /** Older failures don't tell them. */
  readonly entries: RemovedEntries | undefined;
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
}

/** Has to be ticked before a source loses most of what it holds. */
export const RemovalConsent = ({ entries, ...box }: RemovalConsentProps) => (
  <CheckboxField
    label={
      // Most texts can go without a single entry.
      entries?.removed
        ? `Yes, take out ${formatCount(entries.removed)} of ${formatCount(entries.total)}`
        : "Yes, take out these texts"
    }
    hint="That is most of what this source holds."
    {...box}
  />
);
